import type { Shell } from '../types.ts'
import {
  closePartition,
  isPersistent,
  openPartition,
  type Partition,
  type PartitionSurroundings,
} from './partitions.ts'
import type { PartitionAnswer, PartitionRequest } from './types.ts'
import { openView } from './view.ts'

/** Embedded views and their partitions. A partition's browser starts when it is first needed. */
export function createViews(
  surroundings: PartitionSurroundings & Pick<Shell, 'showOpenDialog'>,
): Pick<Shell, 'views' | 'requestInPartition'> {
  const partitions = new Map<string, Promise<Partition>>()

  function partitionNamed(name: string, scale = 1): Promise<Partition> {
    const known = partitions.get(name)
    if (known) return known
    const opening = openPartition(name, scale, surroundings)
    const forget = () => partitions.get(name) === opening && partitions.delete(name)
    opening.then(({ context }) => context.on('close', forget), forget)
    partitions.set(name, opening)
    return opening
  }

  async function close(name: string) {
    const opening = partitions.get(name)
    partitions.delete(name)
    await opening?.then(closePartition, () => {})
  }

  return {
    views: {
      async open(options) {
        const name = options.partition
        const partition = await partitionNamed(name, options.scale)
        return openView(partition, options, {
          showOpenDialog: surroundings.showOpenDialog,
          async onClosed() {
            if (!isPersistent(name) && !partition.pages.size) await close(name)
          },
        })
      },
      async closeAll() {
        await Promise.all([...partitions.keys()].map(close))
      },
    },
    requestInPartition: async (name, request) => send(await partitionNamed(name), request),
  }
}

async function send(partition: Partition, request: PartitionRequest): Promise<PartitionAnswer> {
  const { url, method, headers, body, timeoutMs } = request
  try {
    const response = await partition.context.request.fetch(url, {
      method,
      headers: { 'user-agent': partition.userAgent, ...headers },
      data: body === undefined ? undefined : Buffer.from(body),
      timeout: timeoutMs,
    })
    const answer = { status: response.status(), text: await response.text() }
    await response.dispose()
    if (response.headers()['set-cookie']) await partition.storeCookies()
    return answer
  } catch (error) {
    // The further lines list the request's headers, the login's cookie among them.
    const [reason] = (error as Error).message.split('\n')
    const trouble = /timeout|timed out/i.test(reason) ? '没有及时回答' : '连接不上'
    throw new Error(`${URL.parse(url)?.host ?? url} ${trouble}，请检查网络后重试`, {
      cause: reason,
    })
  }
}
