export { errorMessage } from '../../shared/app/error-message.ts'
export { heldOpen, returnFocusAfterWork } from './busy.ts'
export { useDeed } from './deed.ts'
export { default as EmptyState } from './EmptyState.vue'
export { default as LoadFailure } from './LoadFailure.vue'
export { default as LongTable } from './LongTable.vue'
export { followLatest, latestOnly, useLatestRead } from './latest.ts'
export { localTime } from './local-time.ts'
export type { LongTableColumn, LongTableOrder } from './long-table-columns.ts'
export {
  askForText,
  chooseDeed,
  closeBoxes,
  closeToasts,
  confirmDeed,
  type MessageKind,
  showError,
  showNotice,
  showToast,
} from './messages.ts'
export { actOnRow, trackMoves } from './moves.ts'
export { default as PageHeader } from './PageHeader.vue'
export { default as PopupPanel } from './PopupPanel.vue'
export { callExclusively, callInBackground, countRequest } from './requests.ts'
export { default as SideLayout, type SideItem } from './SideLayout.vue'
export { endSecondClicksInLists, vReplacement } from './second-click.ts'
export { useUntouched } from './untouched.ts'
export { default as ViewButtons } from './ViewButtons.vue'
