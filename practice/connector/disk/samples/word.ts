import { strToU8, zipSync } from 'fflate'

const schemas = 'http://schemas.openxmlformats.org'
const relationships = `${schemas}/officeDocument/2006/relationships`

/** Two pages with a table wider than a phone, a link within the document and one to the web. */
export function releasePlan(): Uint8Array {
  const table = [
    ['阶段', '负责人', '开始', '结束', '灰度比例', '观察指标', '回退条件'],
    ['内部试用', '林晓', '3 月 3 日', '3 月 5 日', '员工', '登录成功率', '出现任何登录失败'],
    ['小流量', '周远', '3 月 6 日', '3 月 9 日', '5%', '回调耗时', '失败率高于 1%'],
    ['半量', '周远', '3 月 10 日', '3 月 12 日', '50%', '客服工单', '工单多于 10 张'],
    ['全量', '陈默', '3 月 13 日', '3 月 20 日', '100%', '全部', '由值班同事决定'],
  ]
  return wordDocument(
    [
      paragraph(run('2.8.0 发布方案', '<w:b/><w:sz w:val="44"/>')),
      paragraph(run('这次发布修复弱网下的登录超时。改动只在登录回调，不涉及数据库，可以随时回退。')),
      paragraph(`<w:hyperlink w:anchor="rollback">${run('跳到「回退步骤」', linkLook)}</w:hyperlink>`),
      paragraph(run('时间表', headingLook)),
      tableOf(table),
      paragraph('<w:r><w:br w:type="page"/></w:r>'),
      paragraph(`<w:bookmarkStart w:id="1" w:name="rollback"/>${run('回退步骤', headingLook)}`),
      ...['一、关闭灰度开关。', '二、重新部署 2.7.4。', '三、在值班群里说明原因。'].map(step =>
        paragraph(run(step)),
      ),
      paragraph(`<w:hyperlink r:id="web">${run('OAuth 安全实践（RFC 9700）', linkLook)}</w:hyperlink>`),
    ].join(''),
  )
}

/** An A4 document of this body. The relationship "web" leads outside. */
export function wordDocument(body: string): Uint8Array {
  const related = (attributes: string) =>
    `<Relationships xmlns="${schemas}/package/2006/relationships"><Relationship ${attributes}/></Relationships>`
  const parts = {
    '[Content_Types].xml': `<Types xmlns="${schemas}/package/2006/content-types">
      <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
      <Override PartName="/word/document.xml"
        ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
    '_rels/.rels': related(`Id="main" Type="${relationships}/officeDocument" Target="word/document.xml"`),
    'word/_rels/document.xml.rels': related(
      `Id="web" Type="${relationships}/hyperlink" Target="https://www.rfc-editor.org/rfc/rfc9700" TargetMode="External"`,
    ),
    'word/document.xml': `<w:document xmlns:w="${schemas}/wordprocessingml/2006/main" xmlns:r="${relationships}">
      <w:body>${body}<w:sectPr><w:pgSz w:w="11906" w:h="16838"/>
      <w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440"/></w:sectPr></w:body></w:document>`,
  }
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])))
}

const headingLook = '<w:b/><w:color w:val="2463D4"/><w:sz w:val="30"/>'
const linkLook = '<w:color w:val="0563C1"/><w:u w:val="single"/>'

const run = (text: string, look = '') => `<w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r>`

const paragraph = (runs: string, after = 200) =>
  `<w:p><w:pPr><w:spacing w:after="${after}"/></w:pPr>${runs}</w:p>`

function tableOf(rows: string[][]): string {
  const borders = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
    .map(side => `<w:${side} w:val="single" w:sz="4" w:color="A7B0B7"/>`)
    .join('')
  const cell = (text: string, isHead: boolean) =>
    `<w:tc><w:tcPr><w:tcW w:w="1290" w:type="dxa"/>${isHead ? '<w:shd w:val="clear" w:fill="E6EFFC"/>' : ''}</w:tcPr>
      ${paragraph(run(text, `${isHead ? '<w:b/>' : ''}<w:sz w:val="20"/>`), 60)}</w:tc>`
  const body = rows.map((row, index) => `<w:tr>${row.map(text => cell(text, index === 0)).join('')}</w:tr>`)
  return `<w:tbl><w:tblPr><w:tblW w:w="9030" w:type="dxa"/><w:tblBorders>${borders}</w:tblBorders></w:tblPr>
    ${body.join('')}</w:tbl>`
}
