import { defineAsyncComponent } from 'vue'

export const AccountSubjectList = defineAsyncComponent(() => import('./AccountSubjectList.vue'))
export const BankAccountList = defineAsyncComponent(() => import('./BankAccountList.vue'))
