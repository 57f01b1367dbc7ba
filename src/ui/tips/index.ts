export type { PageTipKey } from './guides.ts'
export { default as PageTipsButton } from './PageTipsButton.vue'
