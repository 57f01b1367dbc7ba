/** What the portal makes of a button that a tool has pressed, it says only on its page. */

import { withSingleBlanks } from '../../../../shared/text.ts'
import { DIALOGS } from './buttons.ts'
import { isVisible, selectAll, shownTextOf, visibleDocuments } from './elements.ts'

const COMPLAINT_WORDS = /失败|不足|超出|错误|异常|失效|不允许|不能为空/
/** A box that says more is a page of its own, where a column may have such a word in its name. */
const LONGEST_MESSAGE = 200

/**
 * Answers the function that looks for a complaint made since. Its words are only likely ones: they
 * decide what the user is told, never what a tool does.
 */
export function watchComplaints(): () => string | undefined {
  const earlier = listComplaints()
  return () => listComplaints().find((complaint) => !earlier.includes(complaint))
}

function listComplaints(): string[] {
  const pages = visibleDocuments()
  const said = pages
    .flatMap((page) => selectAll(page, DIALOGS).filter(isVisible))
    .map((box) => withSingleBlanks(shownTextOf(box)).replace(/ ?确定$/, ''))
    .filter((text) => text.length <= LONGEST_MESSAGE && COMPLAINT_WORDS.test(text))
    .map((text) => `一体化提示“${text}”`)
  const isAtLogin = pages.some(({ location }) => /login/i.test(location.pathname))
  return isAtLogin ? [...said, '一体化回到了登录页，登录可能已失效'] : said
}
