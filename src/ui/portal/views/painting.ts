import { onBeforeUnmount, onMounted, type Ref, ref } from 'vue'
import { fromBase64 } from '../../../shared/bytes.ts'
import type { ViewSize } from '../../../shared/portal/views.ts'
import { salaryApi } from '../../bridge.ts'
import { sleep } from '../scripts/common/waiting.ts'

/**
 * Keeps a view as large as the area, and paints its pictures for as long as that is in sight.
 * Answers whether the first one has come.
 */
export function usePainting(
  viewId: number,
  scale: number,
  area: Readonly<Ref<HTMLElement | null>>,
  canvas: Readonly<Ref<HTMLCanvasElement | null>>,
) {
  const hasPicture = ref(false)
  let size: ViewSize | undefined
  let resizing = Promise.resolve()
  let isPainting = false

  const observer = new ResizeObserver(([{ contentRect }]) => {
    const [width, height] = [contentRect.width, contentRect.height].map(Math.round)
    const wanted = width && height ? { width, height } : undefined
    size = wanted
    resizing = resizing.then(() => show(wanted))
    if (!isPainting) void paintWhileInSight()
  })

  /** The browser refuses while its page changes from one site's process to another's. */
  async function show(wanted?: ViewSize) {
    while (size === wanted)
      try {
        return await salaryApi.showWebview(viewId, wanted)
      } catch {
        if (!wanted) return
        await sleep(200)
      }
  }

  async function paintWhileInSight() {
    isPainting = true
    while (size)
      try {
        const picture = await salaryApi.nextWebviewPicture(viewId)
        if (picture) await paint(picture)
      } catch {
        // One lost picture must not freeze the view.
        await sleep(1000)
      }
    isPainting = false
  }

  async function paint(picture: string) {
    const image = await createImageBitmap(new Blob([fromBase64(picture)]))
    const target = canvas.value
    if (target) {
      Object.assign(target, { width: image.width, height: image.height })
      target.style.width = `${image.width / scale}px`
      target.getContext('2d')?.drawImage(image, 0, 0)
      hasPicture.value = true
    }
    image.close()
  }

  onMounted(() => area.value && observer.observe(area.value))
  onBeforeUnmount(() => {
    observer.disconnect()
    size = undefined
  })
  return hasPicture
}
