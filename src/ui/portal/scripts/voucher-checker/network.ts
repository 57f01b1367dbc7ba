import { rowsOfAnswer } from '../../../../shared/portal/accounting/answers.ts'
import type { PortalRow } from '../../../../shared/portal/fields.ts'
import { globalsOf } from '../common/tool.ts'

const LIST_ADDRESS = 'loadVoucherPage'

/** Overhears the voucher lists that are loaded in this frame. It is put in once and stays. */
export function patchNetwork(remember: (rows: PortalRow[]) => void) {
  if (globalsOf(window).__salaryVoucherCheckNetworkPatched) return
  globalsOf(window).__salaryVoucherCheckNetworkPatched = true

  /** Whatever goes wrong here is none of the page's business. */
  function overhear(readText: () => Promise<string>) {
    readText()
      .then((text) => remember(rowsOfAnswer(JSON.parse(text))))
      .catch(() => {})
  }

  const pageFetch = window.fetch
  window.fetch = (target, ...rest) => {
    const answer = pageFetch(target, ...rest)
    const address = target instanceof Request ? target.url : String(target)
    if (address.includes(LIST_ADDRESS)) overhear(async () => (await answer).clone().text())
    return answer
  }

  const { send } = XMLHttpRequest.prototype
  Object.assign(XMLHttpRequest, { __salaryVoucherCheckPatched: true })
  XMLHttpRequest.prototype.send = function (this: XMLHttpRequest, ...values) {
    const onLoad = () =>
      this.responseURL.includes(LIST_ADDRESS) && overhear(async () => this.responseText)
    this.addEventListener('load', onLoad, { once: true })
    send.apply(this, values)
  }
}
