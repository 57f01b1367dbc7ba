/** Whether no number box of the form shows anything else; the first that does says so. */
export function showsOnlyNumbers(form: { $el?: unknown } | null): boolean {
  const inputs = form?.$el instanceof Element ? [...form.$el.querySelectorAll('input')] : []
  const amiss = inputs.find(({ validity }) => validity.customError)
  amiss?.reportValidity()
  return !amiss
}
