export { default as App } from './App.vue'
export { controlsOnDemand } from './controls.ts'
