/*
 * Runs `formatted` over pairs of value and format code, among them Chinese units, dates and
 * digits, and workbooks that count days from 1904.
 */
import { assert, test } from 'vitest'
import { formatted } from './number-format'

test('a cell shows what Excel would, also where another program wrote its format', () => {
  // In the first case the comma divides by 1,000, and the escaped point is a mere sign between the
  // digits of 45. With the 1904 flag, 43,894 gets 1,462 days more and becomes 45,356, the same 5
  // March as above.
  const cases: [value: number | string, code: string, shown: string, is1904?: true][] = [
    [45_356, '0\\.0,"万"', '4.5万'],
    [45_356, '[>=100000000]0!.00,,"亿";[>=10000]0!.0,"万";0', '4.5万'],
    [-1234.5, '_ [$¥-804]* #,##0.00_ ;_ [$¥-804]* \\-#,##0.00_ ;_ @_ ', ' ¥-1,234.50 '],
    [1234.5, '#,##0.00 [$€-407]', '1,234.50 €'],
    [0.285, '[$-804]0.00', '0.29'],
    [-1.5, '0 kg', '-2 kg'],
    [45_356, 'yyyy.mm.dd', '2024.03.05'],
    [45_356, 'm"月"d"日" AAA', '3月5日 二'],
    [0.75, '上午/下午h"时"mm"分"', '下午6时00分'],
    [43_894, 'yyyy/m/d', '2024/3/5', true],
    [-0.5, 'h:mm', '-12:00', true],
    [3_000_000, 'yyyy/m/d', '3000000', true], // after the last day that Excel knows
    [10_500, '[DBNum2][$-804]General"元整"', '壹万零伍佰元整'],
    [45_641, '[DBNum1][$-804]yyyy"年"m"月"d"日"', '二〇二四年十二月十五日'],
    [45_641, '[$-1E000804]yyyy\\年m\\月d\\日', '二〇二四年十二月十五日'],
    ['张三', '0;0;0;"姓名："@', '姓名：张三'],
  ]
  for (const [value, code, shown, is1904 = false] of cases) {
    assert.equal(formatted(value, code, is1904), shown, code)
  }
})
