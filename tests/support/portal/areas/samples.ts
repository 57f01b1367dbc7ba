/** Pages that try the embedded view itself: controls, frames, pop-ups and downloads. */

import { attachment, defineArea, page, redirect } from '../area.ts'
import { salaryWorkbook } from './salary.ts'

/** Each control has a fixed place, so that a test can aim at it in the view's picture. */
const CONTROLS = {
  text: '<input name="text" title="摘要">',
  pasted: '<input name="pasted">',
  batch: '<select name="batch"><option>工资<option>绩效<option disabled>停用<option>补发</select>',
  day: '<input name="day" type="date">',
  file: '<input name="file" type="file">',
  send: `<button onclick="return confirm('确定提交吗？')">提交</button>`,
  popup: `<a href="/samples/notice" target="_blank">在新窗口打开通知</a>`,
  download: '<a href="/samples/download?name=工资.xlsx">下载工资表</a>',
}
/**
 * Goes into the page's style as well as into `placeOfControl`, so the two stay in step.
 */
export const CONTROL_WIDTH = 200

/** The middle of a control on the page `/samples/controls`. */
export function placeOfControl(name: keyof typeof CONTROLS) {
  // Counts from the style below: 20 is the body's margin, 35 that margin plus half of a 30px
  // control, and 40 one control with its 10px gap. `batch`, at index 2, lies at x 120, y 115. The
  // order of the keys in `CONTROLS` is the order on the page, so a control put in between moves
  // the later ones.
  return { x: 20 + CONTROL_WIDTH / 2, y: 35 + 40 * Object.keys(CONTROLS).indexOf(name) }
}

export const samples = defineArea({
  menus: [{ text: '控件示例', address: '/samples/controls' }],
  invent: ({ rows }) => ({
    /** What `/samples/download` has, by name. */
    files: { '工资.xlsx': salaryWorkbook(rows.在职工资, 'xlsx') } as Record<string, Uint8Array>,
  }),
  routes: [
    {
      path: '/samples/controls',
      // The form's encoding has to be multipart, which is the content type that `/samples/send`
      // takes.
      answer: () =>
        page(
          '控件示例',
          `<style>
            body { margin: 20px; height: 2000px }
            form > * { display: block; box-sizing: border-box; width: ${CONTROL_WIDTH}px; height: 30px; margin-bottom: 10px }
          </style>
          <form method="post" action="/samples/send" enctype="multipart/form-data">
            ${Object.values(CONTROLS).join('')}
          </form>`,
        ),
    },
    { path: '/samples/send', body: { type: 'multipart' }, answer: () => page('已提交', '已提交') },
    { path: '/samples/notice', answer: () => page('通知', '本月工资请于十日前报送。') },
    {
      path: '/samples/frames',
      isPublic: true,
      query: { addresses: /.*/ },
      // Addresses are parted by spaces, and empty pieces are dropped, so an empty text gives a
      // page without frames. A double quote becomes %22, as it would otherwise end the `src`
      // attribute.
      answer: ({ query }) =>
        page(
          '框架',
          query.addresses
            .split(' ')
            .filter(Boolean)
            .map((address) => `<iframe src="${address.replaceAll('"', '%22')}"></iframe>`)
            .join(''),
        ),
    },
    { path: '/samples/redirect', query: { to: /./ }, answer: ({ query }) => redirect(query.to) },
    {
      path: '/samples/download',
      query: { name: /./ },
      answer: ({ query }, { files }) => attachment(query.name, files[query.name]),
    },
  ],
})
