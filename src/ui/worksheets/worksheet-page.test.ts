/*
 * Drives the worksheet pages of one running app through a browser and compares what is seen with
 * what the database holds. The app, its page and its database are shared, so the order of the
 * tests matters: rows that one test adds or deletes are counted on by later ones. Changes made by
 * SQL stand for what happens behind the page's back, and held requests put answers into a chosen
 * order.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import type { Locator } from 'playwright-core'
import { startTestApp, type TestApp } from '../../../tests/support/app.ts'
import { controlsOf, holdRequests, nextAnswer } from '../../../tests/support/controls.ts'
import { closeToasts } from '../../../tests/support/toasts.ts'

let app: TestApp

before(async () => {
  app = await startTestApp()
  await app.login()
  // The recursive query counts from 1 to 250, so id and name run in step: 张1 is the oldest record
  // and 张250 the newest.
  await app.sql(`
    INSERT INTO 职级简历 (姓名, 职级)
    WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 250)
    SELECT '张' || n, '九级' FROM number`)
  // The page was already open when the rows were written by SQL.
  await app.page.reload()
})
// If the start itself fails, `app` is still undefined here.
after(() => app?.stop())

/**
 * The page is passed as a function because `app` is only assigned in `before`, after this line has
 * run.
 */
const { button, see } = controlsOf(() => app.page, { exact: true })
const rows = () => app.page.locator('tbody tr')
const seeFirstRow = (text: RegExp) => rows().first().filter({ hasText: text }).waitFor()
const searchBox = () => app.page.getByPlaceholder('搜索本表')
const batchBoxes = () => app.page.locator('.el-popover:visible input')
/**
 * Matches only while the box itself has the focus, and waits for that, since focus may arrive
 * after a popover or dialog opens.
 */
const focusReaches = (box: Locator) => box.and(app.page.locator(':focus')).waitFor()

async function show(module: string, worksheet: string) {
  await button(module).click()
  await button(worksheet).click()
  await app.page.getByRole('heading', { name: worksheet }).waitFor()
}

async function choose(select: Locator, option: string) {
  await select.click()
  await app.page.getByRole('option', { name: option, exact: true }).click()
}

async function showAtOnce(pageSize: '100' | '全部') {
  await choose(app.page.locator('.paging .el-select'), pageSize)
}

/**
 * `hasText` also matches part of a text, and `check` fails on several matches, so a name has to
 * fit one row: 张25 would find 张250 as well if both were shown.
 */
async function select(...names: string[]) {
  for (const name of names) await rows().filter({ hasText: name }).getByRole('checkbox').check()
}

test('250 records, newest first, in pages or all at once', async () => {
  await show('人事管理', '职级简历')
  await see('共 250 行，1-100（1/3 页）')
  // The row text starts with its position, then the name. `\D` ends the number, so a longer one
  // does not pass.
  await seeFirstRow(/^1张250\D/)

  await button('下一页').click()
  await button('下一页').click()
  await see('共 250 行，201-250（3/3 页）')
  // Position 201 in descending order is 250 - 200, hence 张50.
  await seeFirstRow(/^201张50\D/)

  // Ids 101 to 250 stay: 150 records on two pages. Page 3, still open, is then empty, and page 2
  // shows 101-150.
  await app.sql(`DELETE FROM 职级简历 WHERE id <= 100`)
  await button('刷新').click()
  await see('这一页已没有记录，请回到上一页')
  await button('上一页').click()
  await see('共 150 行，101-150（2/2 页）')

  await showAtOnce('全部')
  await see('共 150 行，1-150（1/1 页）')
  // The page size outlasts this test, and the next one expects pages of 100.
  await showAtOnce('100')
})

test('of two quick page turns the second stays, whichever is answered first', async () => {
  await show('人事管理', '职级简历')
  await see('共 150 行，1-100（1/2 页）')
  // Holds back the answer for page 2, so the older request is answered after the newer one. Its
  // rows must not replace those of page 1.
  const release = await holdRequests(app.page, '"offset":100')
  await button('下一页').click()
  // Waiting for the answer begins before the click, so a quick answer is not missed.
  await Promise.all([nextAnswer(app.page, '"offset":0'), button('上一页').click()])
  await release()
  await seeFirstRow(/^1张250\D/)
})

test('a search starts with Enter and never reaches another worksheet', async () => {
  await show('人事管理', '职级简历')
  await searchBox().fill('张24')
  await searchBox().press('Enter')
  // Of 张101 to 张250, the text 张24 fits 张240 to 张249, which makes ten. 张24 itself was deleted in
  // the first test.
  await see('共 10 行，1-10（1/1 页）')

  // This text is typed without Enter and must be gone after going to another worksheet and back.
  await searchBox().fill('张1')
  await button('人事信息').click()
  await button('职级简历').click()
  await see('共 150 行，1-100（1/2 页）')
  // Gives a delayed search time to start. Without the pause the checks below could pass before it
  // did its harm.
  await pause(400)
  assert.equal(await searchBox().inputValue(), '')
  await see('共 150 行，1-100（1/2 页）')
})

test('one value goes into every selected record', async () => {
  await show('人事管理', '职级简历')
  await select('张250', '张249', '张247')
  await button('批量改值（3）').click()
  // The focus is where typing continues.
  await see('将把选中 3 行的「所选字段」改为「(空)」')
  // The boxes are reached by keyboard alone: Enter in the field box has to move the focus on to
  // the value box.
  await focusReaches(batchBoxes().first())
  await app.page.keyboard.type('备注')
  await app.page.keyboard.press('Enter')
  await focusReaches(batchBoxes().nth(1))
  await app.page.keyboard.type('x')
  await see('将把选中 3 行的「备注」改为「x」')
  await app.page.keyboard.press('Enter')
  await see('已批量更新 3 行的「备注」')
  // Ordered by id, so the names come in ascending order although they were selected from the
  // newest down. 张248 was skipped and must not appear.
  assert.deepEqual(await app.sql(`SELECT 姓名 FROM 职级简历 WHERE 备注 = 'x' ORDER BY id`), [
    { 姓名: '张247' },
    { 姓名: '张249' },
    { 姓名: '张250' },
  ])
})

test('all records of a long page stay selected after a change', async () => {
  // 600 records are more than the 500 at which the next part of a long page is requested, so the
  // selection has to span more than one part.
  await app.sql(`
    INSERT INTO 教职工任教信息 (任教班级)
    WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 600)
    SELECT '三年级' FROM number`)
  await show('人事管理', '教职工任教信息')
  await showAtOnce('全部')
  await app.page.locator('thead').getByRole('checkbox').check()
  await button('删除选中（600）').waitFor()
  // The form is saved unchanged; what matters is that the records are read again afterwards.
  await button('编辑', rows().first()).click()
  await button('保存').click()
  await see('已更新')
  // The old button would satisfy the wait at once, so the reload first gets time to disturb the
  // selection.
  await pause(300)
  await button('删除选中（600）').waitFor()

  await showAtOnce('100')
  // Of the 600 selected records, 100 remain on the page, so 500 are dropped and the user is told.
  await see('500 条选中的记录不在当前页，已取消选择')
})

test('selecting a whole page moves nothing in the smallest window', async () => {
  const size = app.page.viewportSize()
  await app.page.setViewportSize({ width: 1100, height: 720 })
  await app.sql(`
    INSERT INTO 人事信息 (姓名, 人员状态)
    WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 250)
    SELECT '李' || n, '在职' FROM number`)
  await show('人事管理', '人事信息')
  await button('下一页').click()
  await see('共 250 行，101-200（2/3 页）')
  // Measures the paging button and the first row, so a shift of either the bar or the table shows
  // up.
  const places = async () => [
    await button('下一页').boundingBox(),
    await rows().first().boundingBox(),
  ]
  const before = await places()
  // `boundingBox` gives null for an element that is not visible. The right edge must also lie
  // within the 1100 pixels of the window.
  assert.ok(before[0] && before[0].x + before[0].width <= 1100)
  await app.page.locator('thead').getByRole('checkbox').check()
  // The batch button appears with the selection, and this is what could push other things aside,
  // so places are compared only after it is there.
  await button('批量改值（100）').waitFor()
  assert.deepEqual(await places(), before)
  // Later tests use the same page, so its former size is put back.
  if (size) await app.page.setViewportSize(size)
})

test('a row that is only being read offers nothing', async () => {
  await show('人事管理', '教职工任教信息')
  // Holds the part that starts at offset 500, so the last hundred rows are placeholders until
  // `release`.
  const release = await holdRequests(app.page, '"offset":500')
  await showAtOnce('全部')
  await see('共 600 行，1-600（1/1 页）')
  await app.page.locator('[aria-label="记录"]:not([inert])').waitFor()
  await app.page.locator('.scroller').evaluate((table) => table.scrollTo(0, table.scrollHeight))
  // The row is recognised by its position, 600, which is shown before its record is read.
  await rows().filter({ hasText: '600' }).waitFor()
  // `count` does not wait, so it makes sense only once the row is known to be drawn.
  assert.equal(await button('编辑', rows().last()).count(), 0)
  await release()
  await button('编辑', rows().last()).waitFor()
  await showAtOnce('100')
})

test('the keyboard alone finds and corrects a record', async () => {
  await show('人事管理', '职级简历')
  // Nothing is clicked first: the typed text has to find its own way into the search.
  await app.page.keyboard.type('张248')
  await app.page.keyboard.press('ArrowDown')
  // 张250 would come first without the search, so focus on 张248 shows that the search took effect
  // before the row was focused.
  await app.page.locator('tr:focus').filter({ hasText: '张248' }).waitFor()
  await app.page.keyboard.press('Tab')
  await app.page.keyboard.press('Enter')
  await focusReaches(
    app.page.getByRole('dialog', { name: '编辑 职级简历' }).locator('input').first(),
  )
  // Selects the old name, so that typing replaces it instead of adding to it.
  await app.page.keyboard.press('Control+A')
  await app.page.keyboard.type('张2480')
  await app.page.keyboard.press('Enter')
  await see('已更新')
  await see('张2480')
})

test('after a click on 保存 the keys go on from the row', async () => {
  await show('人事管理', '教职工任教信息')
  await button('编辑', rows().nth(1)).click()
  await button('保存').click()
  await see('已更新')
  // The edited row is the second, index 1, so one step down must land on index 2. If the focus
  // were lost with the dialog, the key would not get there.
  await app.page.keyboard.press('ArrowDown')
  await focusReaches(rows().nth(2))
})

test('where a field has options, one of them is the new value', async () => {
  await app.sql(`INSERT INTO 教职工学历 (姓名, 学历类别) VALUES ('李四', '全日制')`)
  await show('人事管理', '教职工学历')
  await select('李四')
  await button('批量改值（1）').click()
  await focusReaches(batchBoxes().first())
  // Also from the list of fields, where the focus is.
  await app.page.keyboard.press('Escape')
  await app.page.getByText(/^将把选中/).waitFor({ state: 'hidden' })

  await button('批量改值（1）').click()
  const selects = app.page.locator('.el-popover .el-select')
  await choose(selects.first(), '学历类别')
  await choose(selects.last(), '最高')
  await see('将把选中 1 行的「学历类别」改为「最高」')
  await button('应用').click()
  await rows().filter({ hasText: '最高' }).waitFor()
})

test('an empty record is saved, and hidden fields survive an edit', async () => {
  await show('人事管理', '职级简历')
  await button('+ 记录').click()
  await focusReaches(
    app.page.getByRole('dialog', { name: '新增 职级简历' }).locator('input').first(),
  )
  await app.page.keyboard.press('Enter')
  await see('已新增')
  const [empty] = await app.sql(`SELECT * FROM 职级简历 ORDER BY id DESC LIMIT 1`)
  // Fields left blank are stored as null, not as empty text.
  assert.deepEqual([empty.姓名, empty.职级, empty.备注], [null, null, null])

  await button('字段结构').click()
  await app.page.getByRole('switch', { name: '显示 职级', exact: true }).locator('..').click()
  await button('保存显示设置').click()
  await see('字段结构已保存')

  await button('编辑', rows().filter({ hasText: '张250' })).click()
  const form = app.page.getByRole('dialog', { name: '编辑 职级简历' })
  await form.getByLabel('岗位职务').fill('教师')
  // The field hidden above is missing from the form, so a save that wrote missing fields as empty
  // would lose 九级 below.
  assert.equal(await form.getByLabel('职级').count(), 0)
  await button('保存', form).click()
  await see('已更新')
  assert.deepEqual(await app.sql(`SELECT 职级, 岗位职务 FROM 职级简历 WHERE 姓名 = '张250'`), [
    { 职级: '九级', 岗位职务: '教师' },
  ])
})

test('a remark leaves alone the pay that came in meanwhile, and writes over no newer remark', async () => {
  await app.sql(`
    INSERT INTO 在职工资 (姓名, 证件号码, 业务年度, 月份, 岗位工资, 应发工资, 实发合计)
    VALUES ('吴三', '110101199001010011', 2025, 3, 3000, 3000, 3000)`)
  // Marks March 2025 as a month with a payroll run, which a change of pay could make outdated.
  await app.sql(`INSERT INTO monthly_payroll_runs (year, month) VALUES (2025, 3)`)
  const remark = () =>
    app.page.getByRole('dialog', { name: '编辑 在职工资' }).getByLabel('备注', { exact: true })
  await show('工资数据', '在职工资')
  await button('编辑').last().click()
  await button('保存').click()
  await see('已更新')
  // Saving without a change must leave the run valid.
  assert.deepEqual(await app.sql('SELECT is_outdated FROM monthly_payroll_runs'), [
    { is_outdated: 0 },
  ])

  await button('编辑').last().click()
  await remark().fill('借调')
  // While the form is open, both the pay and the remark change in the database. The form still
  // holds the old values of both.
  await app.sql(`UPDATE 在职工资 SET 岗位工资 = 3500, 备注 = '休假'`)
  await button('保存').click()
  // The first save is held up because the remark is no longer the one the form started from. The
  // user sees the newer text and can decide.
  await see(/“备注”已改为“休假”/)
  // The toast of the first save may still be there.
  await closeToasts(app.page)
  await app.page.locator('.is-loading').waitFor({ state: 'detached' })
  // Saving again after that message counts as consent: 借调 replaces 休假.
  await button('保存').click()
  await see('已更新')
  // The pay of 3500 was not edited in the form and survives, and the total follows it from 3000 to
  // 3500.
  assert.deepEqual(await app.sql(`SELECT 岗位工资, 实发合计, 备注 FROM 在职工资`), [
    { 岗位工资: 3500, 实发合计: 3500, 备注: '借调' },
  ])
  // Later tests need this worksheet empty: one enters a person with the same ID number, another
  // counts its rows.
  await app.sql('DELETE FROM 在职工资')
})

test('a new field is there at once, one of the same name is refused', async () => {
  await show('人事管理', '职级简历')
  await button('字段结构').click()
  await button('新增字段').click()
  await app.page.keyboard.type('联系人')
  await button('新增字段').click()
  // Names are compared without their blanks, so this one equals 联系人 and the save is refused.
  await app.page.keyboard.type('联 系 人')
  await button('保存显示设置').click()
  await see('字段名称重复：联 系 人')

  // The refused field is still the last in the dialog, so it is renamed instead of being added
  // anew.
  await app.page.getByPlaceholder('与 Excel 表头一致').last().fill('代课费')
  await choose(app.page.getByRole('dialog').locator('.el-select').last(), '数值')
  await button('保存显示设置').click()
  await see('字段结构已保存')

  await button('编辑', rows().filter({ hasText: '张249' })).click()
  const form = app.page.getByRole('dialog', { name: '编辑 职级简历' })
  await form.getByLabel('代课费').fill('1,200.5')
  await form.getByLabel('代课费').press('Enter')
  // The thousands separator is dropped on entry, and the number is shown with two decimals.
  await see('1200.50')
})

test('Esc leaves the form, unless it ends composing a word or something has been typed', async () => {
  await show('人事管理', '职级简历')
  await button('+ 记录').click()
  const form = app.page.getByRole('dialog', { name: '新增 职级简历' })
  // The event is dispatched by hand because a real key press offers no way to set `isComposing`.
  const pressEsc = (isComposing: boolean) =>
    form.getByLabel('姓名').dispatchEvent('keydown', { code: 'Escape', isComposing })
  await pressEsc(true)
  // Closing may take a moment, so a form that wrongly closes gets time to disappear.
  await pause(400)
  assert.ok(await form.isVisible())
  await form.getByLabel('姓名').fill('张')
  await pressEsc(false)
  await pause(400)
  assert.equal(await form.getByLabel('姓名').inputValue(), '张')
  // Once emptied again, the form has nothing to lose, and Escape may close it.
  await form.getByLabel('姓名').fill('')
  await pressEsc(false)
  await form.waitFor({ state: 'hidden' })
})

test('who is entered with another status than the salary worksheets give is told so', async () => {
  await show('人事管理', '人事信息')
  await button('+ 记录').click()
  const form = app.page.getByRole('dialog', { name: '新增 人事信息' })
  await form.getByLabel('姓名').fill('周新')
  await form.getByLabel('身份证号码').fill('110101199001010011')
  // 在职 is chosen, yet the record ends up as 调出, because 在职工资 has no row with this ID number.
  await choose(form.locator('.el-form-item', { hasText: '人员状态' }).locator('.el-select'), '在职')
  await button('保存', form).click()
  await see(
    '已新增。人员状态是“调出”，不是“在职”：“在职工资”中没有此人的证件号码。号码有误或没有填的，请改正；还没有录入的，请到那里录入，人员状态会自动变为“在职”',
  )
  await button('调出').click()
  await select('周新')
  await button('批量改值（1）').click()
  const selects = app.page.locator('.el-popover .el-select')
  await choose(selects.first(), '人员状态')
  await choose(selects.last(), '在职')
  await button('应用').click()
  // The batch change meets the same rule as the form and reports how many rows did not take the
  // status.
  await see(/^1 行的「人员状态」没有改成“在职”/)
})

test('a person retires with all batches', async () => {
  await app.sql(`
    INSERT INTO 在职工资 (姓名, 证件号码, 业务年度, 月份, 工资批次编码, 工资批次名称, 实发合计)
    VALUES ('李四', '110101196501010028', 2025, 3, '001', '工资', 5000),
      ('李四', '110101196501010028', 2025, 3, '002', '数币', 300),
      ('王五', '110101197501010039', 2025, 3, '001', '工资', 5000)`)
  await show('工资数据', '在职工资')
  // Only one batch is clicked, but both batches of 李四 have to move; 王五 stays behind as the one row
  // left.
  await rows().filter({ hasText: '数币' }).click()
  await button('退休', app.page.locator('aside')).click()
  const box = app.page.getByRole('dialog', { name: '转入退休工资' })
  assert.match(
    await box.innerText(),
    /李四（110101196501010028）.*\n.*全部 2 条批次记录：工资\(001\)、数币\(002\)。\n/,
  )
  await button('转入退休', box).click()
  await see('已转入退休工资 2 条，删除在职工资 2 条，更新人员状态 0 行')
  await see('共 1 行，1-1（1/1 页）')
  await app.page.locator('aside').waitFor({ state: 'detached' })
  await button('退休工资').click()
  await see('共 2 行，1-2（1/1 页）')
})

test('a batch change that fails on the way says how far it came', async () => {
  await show('工资数据', '退休工资')
  // These are the two rows that the retirement test moved here, told apart by their batch names.
  await select('工资', '数币')
  await button('批量改值（2）').click()
  await focusReaches(batchBoxes().first())
  await app.page.keyboard.type('工资批次编码')
  await app.page.keyboard.press('Enter')
  await focusReaches(batchBoxes().nth(1))
  // Both records belong to the same person and month. Given the same batch code, the first is
  // changed and the second fails.
  await app.page.keyboard.type('003')
  await app.page.keyboard.press('Enter')
  await see(/^前 1 行已更新，其余 1 行未改：./)
  await rows().filter({ hasText: '003' }).first().waitFor()
  // The first change is kept, not rolled back, so exactly one row shows 003.
  assert.equal(await rows().filter({ hasText: '003' }).count(), 1)
})

test('a record is read, deleted alone and with others, and the rest cleared', async () => {
  const list = async () => (await app.sql('SELECT 姓名 FROM 教职工学历')).map((row) => row.姓名)
  await app.sql('DELETE FROM 教职工学历')
  // Only 王文华 has an ID number. It links this record to the staff row inserted next, whose 学历 tab
  // must show 甲学院.
  await app.sql(`
    INSERT INTO 教职工学历 (教职工身份证号, 姓名, 毕业院校)
    VALUES ('999999199001010016', '王文华', '甲学院'), ('', '学一', '乙学院'),
      ('', '学二', '丙学院'), ('', '学三', '丁学院')`)
  await app.sql(`
    INSERT INTO 在编教职工基本信息 (身份证号码, 姓名) VALUES ('999999199001010016', '王文华')`)
  await show('人事管理', '教职工学历')
  await rows().filter({ hasText: '学一' }).getByText('乙学院').click()
  await app.page.locator('aside').getByText('乙学院').waitFor()
  await button('删除', app.page.locator('aside')).click()
  await button('删除', app.page.getByRole('dialog')).click()
  await see('已删除')
  assert.deepEqual(await list(), ['王文华', '学二', '学三'])
  await select('学二', '学三')
  await button('删除选中（2）').click()
  await button('删除', app.page.getByRole('dialog')).click()
  await see('已删除 2 条')
  assert.deepEqual(await list(), ['王文华'])

  await show('人事管理', '在编教职工基本信息')
  await app.page.getByText('全部', { exact: true }).first().click()
  await rows().filter({ hasText: '王文华' }).getByText('王文华').click()
  await app.page.locator('aside').getByRole('tab', { name: /学历/ }).click()
  await app.page.locator('aside').getByText('甲学院').waitFor()

  await show('人事管理', '教职工学历')
  await button('清空本表').click()
  // Whatever comes on view before the answer, it goes to the worksheet that was named.
  await button('职级简历').dispatchEvent('click')
  await app.page.getByRole('heading', { name: '职级简历' }).waitFor()
  await button('清空', app.page.getByRole('dialog')).click()
  await see('已清空 1 行')
  // The empty list shows that 教职工学历 was cleared, although 职级简历 was on view when the answer was
  // given.
  assert.deepEqual(await list(), [])
})
