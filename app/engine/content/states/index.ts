// Plug-in states as files: verified copies, and the container in which a VST3 state is handed over.
export { componentOf } from '../../return/index.ts'
export { asContainerFile, keepState, stateSig, uidOf } from './state-files.ts'
