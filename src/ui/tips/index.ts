export { default as PageTipsButton } from './PageTipsButton.vue'
