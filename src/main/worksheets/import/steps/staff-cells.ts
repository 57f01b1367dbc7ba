/** The packed cells of the staff register: several facts written into one. */

/** Tried in this order: 副校长 must not be read as 校长. */
const WORK_HISTORY_POST_TITLES = [
  ...['教学点负责人', '少先队辅导员', '教务副主任', '办公室主任', '教务主任', '教导主任'],
  ...['总务主任', '德育主任', '政教主任', '工会主席', '支部书记', '工作人员'],
  ...['副校长', '负责人', '报账员', '校长', '主任', '会计', '出纳', '教师'],
]

export function splitListCell(cell: string): string[] {
  return cell
    .split(/[\r\n；;]/)
    .map((part) => part.trim())
    .filter(Boolean)
}

/** Lines for graduation, degree and school, then the subject; a single line is the subject. */
export function parseEducationCell(cell: string): Record<string, string> {
  const lines = cell
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter(Boolean)
  if (lines.length === 1) return { 专业: lines[0] }
  const [graduation = '', degree = '', school = '', ...subject] = lines
  return { 毕业时间: graduation, 学历: degree, 毕业院校: school, 专业: subject.join('\n') }
}

/** Reads "2010-2015 某某中学 教师"; the whole line is kept as the explanation. */
export function parseWorkHistoryLine(line: string): Record<string, string> {
  const text = line.replace(/\s+/g, ' ').trim()
  if (!text) return {}
  const [, start = '', end = '', rest = ''] = /^(\d{4,6})\s*[~\-至到]\s*(\d{4,6})(.*)$/.exec(
    text,
  ) ??
    /^(\d{4,6})()(.*)$/.exec(text) ?? ['', '', '', text]
  return { 开始时间: start, 结束时间: end, ...splitUnitAndPost(rest.trim()), 说明: text }
}

function splitUnitAndPost(text: string): Record<string, string> {
  if (!text) return {}
  const lastBlank = text.lastIndexOf(' ')
  if (lastBlank >= 0)
    return { 工作单位: text.slice(0, lastBlank).trim(), 职务岗位: text.slice(lastBlank + 1) }
  const title = WORK_HISTORY_POST_TITLES.find(
    (candidate) => text.endsWith(candidate) && text.length > candidate.length,
  )
  return title
    ? { 工作单位: text.slice(0, -title.length).trim(), 职务岗位: title }
    : { 工作单位: text }
}
