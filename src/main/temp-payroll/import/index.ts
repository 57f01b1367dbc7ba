export { registerTemporaryImportIpc } from './ipc.ts'
export { resolveImportFolderFileName } from './source-path.ts'
