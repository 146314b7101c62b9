// The Remote Script's files in Live's User Libraries: installed, compared, renamed and removed.
export { renameSurfaces } from './former-name.ts'
export {
  OLD_SCRIPT_FOLDER,
  SCRIPT_FOLDER,
  installRemoteScript,
  remoteScriptsOf,
  scriptStateIn,
  updateInstalledScripts,
} from './install-script.ts'
export type { InstalledCopy } from './install-script.ts'
export { removeRemoteScripts } from './remove-script.ts'
export type { ScriptRemoval } from './remove-script.ts'
export { asScriptFiles, sameScriptFiles, scriptFiles } from './script-files.ts'
export type { ScriptFiles } from './script-files.ts'
