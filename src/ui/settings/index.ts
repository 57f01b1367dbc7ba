/*
 * Offers the settings dialog as a component loaded on first use.
 */
import { defineAsyncComponent } from 'vue'

export type { SettingsTabKey } from './tabs.ts'

export const SettingsDialog = defineAsyncComponent(() => import('./SettingsDialog.vue'))
