// FL Studio with its script, played for development and tests.
export { VirtualFl } from './virtual-fl.ts'
