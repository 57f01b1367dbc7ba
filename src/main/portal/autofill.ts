import type { ExternalSiteKey } from '../../shared/app/external-sites.ts'
import type { EmbeddedView } from '../../shell/views/types.ts'
import { readExternalSiteCredential } from '../app/sites/index.ts'
import { fillLogin, type Login } from './login-filler.ts'

const TWO_LABEL_SUFFIX = /\.(gov|com|org|net|edu|ac|mil)\.cn$/

/** Fills the stored login into a frame that has just loaded, unless it is another site's. */
export async function autofillExternalSiteFrame(
  view: EmbeddedView,
  frameAddress: string,
  key: ExternalSiteKey,
) {
  try {
    const domain = registrableDomain(view.address)
    if (!domain || domain !== registrableDomain(frameAddress)) return
    const login = await readExternalSiteCredential(key)
    if (!login) return
    for (const frame of await view.frames())
      if (frame.address === frameAddress) await frame.run(buildLoginAutofillScript(login))
  } catch {
    // Without the error: the site's own scripts may have put the password into it.
    console.warn('[autofill] 外部站点填充失败')
  }
}

export function registrableDomain(address: string): string {
  const host = URL.parse(address)?.host ?? ''
  return host
    .split('.')
    .slice(TWO_LABEL_SUFFIX.test(host) ? -3 : -2)
    .join('.')
}

function buildLoginAutofillScript(login: Login): string {
  return `;(${fillLogin})(${JSON.stringify(login)})`
}
