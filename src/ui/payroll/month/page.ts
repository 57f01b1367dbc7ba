/*
 * Builds the state and actions of the monthly payroll page once and shares them through Vue's
 * provide and inject. The page component provides the object during its setup, and its descendants
 * then read that same object, so the sections work on common state.
 */
import { type InjectionKey, inject, provide } from 'vue'
import { useMonthState } from './month-state.ts'
import { useProcessing } from './processing/processing.ts'
import { usePushActions } from './push/push-actions.ts'
import { usePrintSettings } from './report/print-settings.ts'
import { usePrinting } from './report/printing.ts'
import { useReportView } from './report/report-view.ts'
import { useRunActions } from './runs/run-actions.ts'
import { useSchoolHire } from './school-hire/school-hire.ts'
import { useSchoolHireActions } from './school-hire/school-hire-actions.ts'
import { useSchoolHireInsurance } from './school-hire/school-hire-insurance.ts'

type MonthPage = ReturnType<typeof createMonthPage>

const MONTH_PAGE: InjectionKey<MonthPage> = Symbol('month page')

/** All that the sections share. It lives as long as the page, so a logout forgets it. */
export function provideMonthPage(): MonthPage {
  const page = createMonthPage()
  provide(MONTH_PAGE, page)
  return page
}

export function useMonthPage(): MonthPage {
  // The cast hides the undefined that inject gives when no ancestor has provided the page, so call
  // this only below the providing component.
  return inject(MONTH_PAGE) as MonthPage
}

function createMonthPage() {
  // Created first, since the parts that depend on the month must all receive this one instance.
  const month = useMonthState()
  const settings = usePrintSettings()
  const schoolHire = useSchoolHire(month)
  const insurance = useSchoolHireInsurance(month)
  const view = useReportView(month, settings, schoolHire)
  return {
    month,
    settings,
    view,
    schoolHire,
    insurance,
    schoolHireActions: useSchoolHireActions(month, schoolHire, view),
    processing: useProcessing(month, insurance),
    runActions: useRunActions(month),
    pushes: usePushActions(),
    printing: usePrinting(month, view, settings),
  }
}
