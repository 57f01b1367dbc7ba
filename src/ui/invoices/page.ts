/*
 * Builds the state of the invoice page once and hands it down the component tree through Vue's
 * provide and inject. The register comes first because the captures, the form and the batch are
 * built on it; the form also takes the pending files.
 */
import { type InjectionKey, inject, provide } from 'vue'
import { useBatchReimbursement } from './batch/reimbursing.ts'
import { useInvoiceForm } from './form/form.ts'
import { usePendingInvoiceFiles } from './pending/files.ts'
import { usePhoneCaptures } from './phone/captures.ts'
import { useInvoiceRegister } from './register.ts'

export type InvoicePage = ReturnType<typeof createInvoicePage>

const PAGE: InjectionKey<InvoicePage> = Symbol('invoice page')

/** The state that the parts of the page share. It lives as long as the page, shown or not. */
export function provideInvoicePage(): InvoicePage {
  const page = createInvoicePage()
  provide(PAGE, page)
  return page
}

export function useInvoicePage(): InvoicePage {
  return inject(PAGE) as InvoicePage
}

function createInvoicePage() {
  // The arrow looks up `captures` only when it is called, so it may name a constant that the next
  // line initialises.
  const register = useInvoiceRegister((): Promise<void> => captures.reload())
  const captures = usePhoneCaptures(register)
  const pending = usePendingInvoiceFiles()
  const form = useInvoiceForm(register, pending)
  const batch = useBatchReimbursement(register)
  return { register, pending, captures, form, batch }
}
