// The checks that need nothing but the script's welcome.
export { updateFix } from './reporter.ts'
export type { CheckReporter } from './reporter.ts'
export { checkWelcome } from './welcome-checks.ts'
export { nativeReady } from './feature-line.ts'
