/*
 * Generates a workbook with three sheets of login figures in the format asked for; the numbers are
 * computed, so they are the same each time.
 */
import { utils, write } from '@e965/xlsx'

const cities = ['北京', '上海', '广州', '深圳', '成都', '杭州', '武汉', '西安', '南京', '重庆']

/** A sheet of 250 rows and 40 columns, a small one with merged cells, and an empty one. */
export function loginWorkbook(bookType: 'xlsx' | 'xlsm' | 'xls'): Uint8Array {
  const weeks = Array.from({ length: 38 }, (_, index) => index + 1)
  // Values lie between 200 and 1999: the first station in week 1 has 3 * 8 * 37 = 888, thus 1088.
  // Cities repeat after ten stations.
  const stations = Array.from({ length: 249 }, (_, index) => [
    `站点 ${index + 1}`,
    cities[index % cities.length],
    ...weeks.map(week => 200 + (((index + 3) * (week + 7) * 37) % 1_800)),
  ])
  // Rates are stored as fractions and shown by their format, 0.183 as 18.3%. The null leaves A5
  // empty, as A4 is merged over it.
  const summary = utils.aoa_to_sheet([
    ['各种网络下的登录'],
    ['网络', '信号', '耗时（秒）', '失败率'],
    ['Wi-Fi', '良好', 0.4, { t: 'n', v: 0.001, z: '0.0%' }],
    ['4G', '良好', 1.2, { t: 'n', v: 0.006, z: '0.0%' }],
    [null, '弱', 4.7, { t: 'n', v: 0.183, z: '0.0%' }],
  ])
  summary['!merges'] = ['A1:D1', 'A4:A5'].map(range => utils.decode_range(range))

  const book = utils.book_new()
  const heads = ['站点', '城市', ...weeks.map(week => `第 ${week} 周`)]
  utils.book_append_sheet(book, utils.aoa_to_sheet([heads, ...stations]), '每周登录')
  utils.book_append_sheet(book, summary, '汇总')
  utils.book_append_sheet(book, {}, '备注')
  return new Uint8Array(write(book, { bookType, type: 'array', compression: true }))
}
