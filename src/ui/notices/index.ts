export {
  forgetNotices,
  importWatcher,
  onFilesImported,
  readImportWatcherStatus,
  recordWorkflowNotice,
  startWatcherPoll,
  stopWatcherPoll,
} from './import-notices.ts'
export { default as NoticeButton } from './NoticeButton.vue'
