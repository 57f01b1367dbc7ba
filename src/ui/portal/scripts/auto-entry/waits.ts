/*
 * Waits for the portal's pages by reading them again and again until they show what the batch
 * needs or the time is up. Each wait has a look function that answers undefined to go on waiting.
 * The hard part is an empty list, which can mean finished or not yet loaded, so it has to stay
 * empty for a while before it is believed. Once a page has its rows it is read a second time after
 * a short pause, as it may still be filling.
 */
import { CONFIRM_LABELS, confirmDialog } from '../common/buttons.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import { getListPage, getListSignature, getMatchPage, ROUGHLY, triggerListQuery } from './pages.ts'
import { config, log, status } from './settings.ts'

/** An untouched list may be empty only because it has not been asked yet. */
export async function waitForListPage({ isWorkedOn = false, requireRows = false }) {
  status('等待直接支付列表页...')
  // How long an empty list must last to be believed. It has to be shorter than maxWaitTime, or the
  // wait ends before the empty list can be returned.
  const graceMs = isWorkedOn ? 1200 : requireRows ? 20_000 : 2500
  const [mayLog, mayNudge] = [atMostEvery(2000), atMostEvery(4000)]
  let emptySince: number | undefined

  function look() {
    const list = getListPage()
    if (mayLog())
      log(list ? `list rows=${list.pairs.length}, generate=true` : 'waiting list page...')
    if (!list || list.pairs.length) {
      // Rows, or a list that is gone for a moment, start the count of empty time afresh.
      emptySince = undefined
      return list
    }
    emptySince ??= Date.now()
    const emptyMs = Date.now() - emptySince
    // mayNudge uses up its turn when asked, so it comes after the other conditions. If the list
    // stays empty through the 20 seconds of grace, 查询 is pressed about five times.
    if (!isWorkedOn && emptyMs > 1500 && mayNudge() && triggerListQuery(list.page))
      log('列表为空，已点击“查询”触发加载')
    return emptyMs > graceMs ? list : undefined
  }

  const list = await waitFor(look, { timeoutMs: config.maxWaitTime, everyMs: 300 })
  return list?.pairs.length ? ((await sleep(350).then(getListPage)) ?? list) : list
}

export async function waitForMatchPage() {
  status('等待指标匹配页...')
  const mayLog = atMostEvery(2000)
  function look() {
    const match = getMatchPage()
    if (mayLog())
      log(match ? `quota rows=${match.pairs.length}, return=true` : 'waiting match page...')
    return match
  }
  const match = await waitFor(look, { timeoutMs: config.maxWaitTime, everyMs: 450 })
  return match && ((await sleep(650).then(getMatchPage)) ?? match)
}

export async function waitForListAfterSave(signatureBefore: string) {
  const startedAt = Date.now()
  const mayTell = atMostEvery(3000)
  let last: ReturnType<typeof getListPage>
  let seenSince: number | undefined

  async function look() {
    // On every round, because the portal may ask more than once before it returns to the list.
    confirmDialog({ labels: CONFIRM_LABELS, ...ROUGHLY })
    const seconds = Math.round((Date.now() - startedAt) / 1000)
    if (mayTell()) status(`保存处理中，请等待... 已等待 ${seconds} 秒`)
    const list = getListPage()
    if (!list) return undefined
    last = list
    // Counted from the first sight of the list and not reset if it disappears again.
    seenSince ??= Date.now()
    if (list.pairs.length && getListSignature(list) !== signatureBefore)
      return (await sleep(400).then(getListPage)) ?? list
    // An unchanged list is handed back after 7 seconds, an empty one after 2.5; the caller
    // compares signatures to tell whether the save shows.
    return Date.now() - seenSince > (list.pairs.length ? 7000 : 2500) ? list : undefined
  }

  // When time runs out the last list seen is still returned; undefined means that none appeared at
  // all.
  return (await waitFor(look, { timeoutMs: config.saveWaitTime, everyMs: 450 })) ?? last
}

/**
 * The first call is always due, and a true answer starts the next interval. With 2000 and a call
 * every 300 milliseconds it is true at 0 and next at 2100.
 */
function atMostEvery(ms: number): () => boolean {
  let lastAt = -Infinity
  return () => {
    const isDue = Date.now() - lastAt > ms
    if (isDue) lastAt = Date.now()
    return isDue
  }
}
