export { default as EmptyState } from './EmptyState.vue'
export { errorMessage } from './error-message.ts'
export { latestOnly } from './latest.ts'
export { localTime } from './local-time.ts'
export {
  closeToasts,
  confirmDeed,
  type MessageKind,
  showError,
  showNotice,
  showToast,
} from './messages.ts'
export { default as PopupPanel } from './PopupPanel.vue'
export { callExclusively, callInBackground } from './requests.ts'
export { default as SideLayout, type SideItem } from './SideLayout.vue'
export { default as ViewButtons } from './ViewButtons.vue'
