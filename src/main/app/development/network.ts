import type { MainWindowOptions } from '../../../shell/types.ts'
import { isDevIsolationMode } from './isolation.ts'

/** Port 9 of a name that never resolves: what is sent there is lost. */
const BLOCKING_PROXY = 'http://blocked.qinghe.invalid:9'
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']

/** Keeps the main window of a developer's run by itself; adds nothing to the build a user runs. */
export function isolatedWindowOptions(): Partial<MainWindowOptions> {
  if (!isDevIsolationMode()) return {}
  const address = process.env.PAYROLL_DEV_SERVER || undefined
  return {
    address,
    followsPageTitle: false,
    refusesDownloads: true,
    ...devServerNetworkRules(address),
  }
}

/** Cuts the pages of a developer's run off from every network but its own development server. */
export function devServerNetworkRules(
  serverAddress: string | undefined,
): Required<Pick<MainWindowOptions, 'browserSwitches' | 'allowsRequest'>> {
  const server = serverAddress ? loopbackServer(serverAddress) : undefined
  const bypass = server ? `;${server.host}` : ''
  const exclusion = server ? `, EXCLUDE ${server.name}` : ''
  return {
    browserSwitches: [
      `--proxy-server=${BLOCKING_PROXY}`,
      `--proxy-bypass-list=<-loopback>${bypass}`,
      `--host-resolver-rules=MAP * ^NOTFOUND${exclusion}`,
      '--disable-background-networking',
      '--disable-quic',
      '--dns-prefetch-disable',
      '--blink-settings=spellCheckEnabledByDefault=false',
      '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
    ],
    allowsRequest: (address) => {
      const url = URL.parse(address)
      if (!url) return false
      if (['safe-file:', 'data:', 'blob:'].includes(url.protocol)) return true
      return (
        ['http:', 'https:', 'ws:', 'wss:'].includes(url.protocol) &&
        hostWithPort(url) === server?.host
      )
    },
  }
}

function loopbackServer(address: string): { host: string; name: string } {
  const url = URL.parse(address)
  const isPlainOrigin =
    url &&
    /^https?:$/.test(url.protocol) &&
    LOOPBACK_HOSTS.includes(url.hostname) &&
    url.port !== '0' &&
    !url.username &&
    !url.password &&
    !url.search &&
    !url.hash &&
    url.pathname === '/'
  if (!isPlainOrigin) throw new Error('开发服务器必须是无凭据的明确本机回环来源')
  return { host: hostWithPort(url), name: url.hostname.replace(/^\[|\]$/g, '') }
}

function hostWithPort({ protocol, hostname, port }: URL): string {
  const isSecure = protocol === 'https:' || protocol === 'wss:'
  return `${hostname}:${port || (isSecure ? 443 : 80)}`
}
