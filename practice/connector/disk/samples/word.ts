/*
 * Writes Word documents by hand: small helpers return WordprocessingML strings, releasePlan joins
 * them into a body, and wordDocument wraps that body in the parts of a package and zips them. The
 * pieces are tied together by plain names, such as relationship ids, a bookmark and a list number,
 * which must agree wherever they occur. Text is put into the XML unescaped, so callers have to
 * pass text that is valid there.
 */
import { strToU8, zipSync } from 'fflate'
import { landscape } from './pictures'

const schemas = 'http://schemas.openxmlformats.org'
const relationships = `${schemas}/officeDocument/2006/relationships`

/** Two pages with a table and a picture wider than a phone, a list, a link within the document and one to the web. */
export function releasePlan(): Uint8Array {
  const table = [
    ['阶段', '负责人', '开始', '结束', '灰度比例', '观察指标', '回退条件'],
    ['内部试用', '林晓', '3 月 3 日', '3 月 5 日', '员工', '登录成功率', '出现任何登录失败'],
    ['小流量', '周远', '3 月 6 日', '3 月 9 日', '5%', '回调耗时', '失败率高于 1%'],
    ['半量', '周远', '3 月 10 日', '3 月 12 日', '50%', '客服工单', '工单多于 10 张'],
    ['全量', '陈默', '3 月 13 日', '3 月 20 日', '100%', '全部', '由值班同事决定'],
  ]
  // The anchor "rollback" in the first link must equal the name of the bookmark further down, and
  // r:id="web" must be an id that wordDocument declares.
  return wordDocument(
    [
      paragraph(run('2.8.0 发布方案', '<w:b/><w:sz w:val="44"/>')),
      paragraph(run('这次发布修复弱网下的登录超时。改动只在登录回调，不涉及数据库，可以随时回退。')),
      paragraph(`<w:hyperlink w:anchor="rollback">${run('跳到「回退步骤」', linkLook)}</w:hyperlink>`),
      paragraph(run('时间表', headingLook)),
      tableOf(table),
      paragraph(run('开始前确认', headingLook)),
      ...['灰度开关能用', '值班表已更新'].map(item => paragraph(run(item), 60, listed)),
      paragraph(picture(6.2, 4.1)),
      paragraph('<w:r><w:br w:type="page"/></w:r>'),
      paragraph(`<w:bookmarkStart w:id="1" w:name="rollback"/>${run('回退步骤', headingLook)}`),
      ...['一、关闭灰度开关。', '二、重新部署 2.7.4。', '三、在值班群里说明原因。'].map(step =>
        paragraph(run(step)),
      ),
      paragraph(`<w:hyperlink r:id="web">${run('OAuth 安全实践（RFC 9700）', linkLook)}</w:hyperlink>`),
    ].join(''),
  )
}

/** An A4 document of this body. The relationship "web" leads outside, "picture" to a landscape, "header" to that part. */
export function wordDocument(body: string, { numbering = bulletList, header = '' } = {}): Uint8Array {
  // Only a hyperlink is marked as external; without that mark its address would be looked up as a
  // part inside the package.
  const related = (...targets: [id: string, type: string, target: string][]) => {
    const rows = targets.map(
      ([id, type, target]) =>
        `<Relationship Id="${id}" Type="${relationships}/${type}" Target="${target}"
          ${type === 'hyperlink' ? 'TargetMode="External"' : ''}/>`,
    )
    return `<Relationships xmlns="${schemas}/package/2006/relationships">${rows.join('')}</Relationships>`
  }
  // The type completes a content type, so "document.main" marks the main document. A part with the
  // extension xml needs such an entry, since only rels and png have defaults.
  const partType = (name: string, type: string) =>
    `<Override PartName="/word/${name}.xml"
      ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.${type}+xml"/>`
  // Numbering, header and picture are written whether or not the body uses them, so the
  // relationships always have a target. Targets are relative to the folder above _rels:
  // word/document.xml from the root, but numbering.xml from within word.
  const parts = {
    '[Content_Types].xml': `<Types xmlns="${schemas}/package/2006/content-types">
      <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
      <Default Extension="png" ContentType="image/png"/>
      ${partType('document', 'document.main')}${partType('numbering', 'numbering')}${partType('header', 'header')}
      </Types>`,
    '_rels/.rels': related(['main', 'officeDocument', 'word/document.xml']),
    'word/_rels/document.xml.rels': related(
      ['web', 'hyperlink', 'https://www.rfc-editor.org/rfc/rfc9700'],
      ['picture', 'image', 'media/picture.png'],
      ['numbering', 'numbering', 'numbering.xml'],
      ['header', 'header', 'header.xml'],
    ),
    'word/numbering.xml': `<w:numbering xmlns:w="${schemas}/wordprocessingml/2006/main">${numbering}</w:numbering>`,
    'word/header.xml': `<w:hdr xmlns:w="${schemas}/wordprocessingml/2006/main">${header}</w:hdr>`,
    'word/document.xml': `<w:document xmlns:w="${schemas}/wordprocessingml/2006/main" xmlns:r="${relationships}">
      <w:body>${body}<w:sectPr><w:pgSz w:w="11906" w:h="16838"/>
      <w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440"/></w:sectPr></w:body></w:document>`,
  }
  // The keys become the paths in the archive. The picture is bytes already, so it joins after the
  // texts have been encoded.
  const texts = Object.entries(parts).map(([name, text]) => [name, strToU8(text)])
  return zipSync({ ...Object.fromEntries(texts), 'word/media/picture.png': landscape(0) })
}

// As Word writes a list: its bullet is a character of the font Wingdings.
const bulletList = `<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="bullet"/>
  <w:lvlText w:val="\uF0A7"/><w:pPr><w:ind w:left="420" w:hanging="420"/></w:pPr>
  <w:rPr><w:rFonts w:ascii="Wingdings" w:hAnsi="Wingdings" w:hint="default"/></w:rPr></w:lvl></w:abstractNum>
  <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`

/**
 * The package has no part for styles, so headings and links carry their look on the run itself.
 * Sizes are in half points: 30 means 15 points.
 */
const headingLook = '<w:b/><w:color w:val="2463D4"/><w:sz w:val="30"/>'
const linkLook = '<w:color w:val="0563C1"/><w:u w:val="single"/>'

/**
 * The look is raw XML for the run's properties and may be empty.
 */
const run = (text: string, look = '') => `<w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r>`

/**
 * The number 1 has to match the w:num in bulletList, which defines level 0 alone.
 */
const listed = '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>'

/**
 * The content is raw XML, so links, bookmarks and pictures fit in as well as runs. The look
 * precedes the spacing because the schema wants numbering properties first. Spacing is in
 * twentieths of a point: 200 is 10 points.
 */
const paragraph = (runs: string, after = 200, look = '') =>
  `<w:p><w:pPr>${look}<w:spacing w:after="${after}"/></w:pPr>${runs}</w:p>`

/** A run with the landscape, its sides in inches. */
function picture(width: number, height: number): string {
  // An inch has 914,400 of the format's units, so 6.2 inches give a cx of 5669280. The size is
  // used twice, for the space in the line and for the shape, and both must agree. The margins
  // leave about 6.27 inches of width.
  const size = `cx="${width * 914_400}" cy="${height * 914_400}"`
  const drawing = `${schemas}/drawingml/2006`
  return `<w:r><w:drawing><wp:inline xmlns:wp="${drawing}/wordprocessingDrawing"><wp:extent ${size}/>
    <wp:docPr id="1" name="风景"/><a:graphic xmlns:a="${drawing}/main"><a:graphicData uri="${drawing}/picture">
    <pic:pic xmlns:pic="${drawing}/picture"><pic:nvPicPr><pic:cNvPr id="1" name="风景"/><pic:cNvPicPr/></pic:nvPicPr>
    <pic:blipFill><a:blip r:embed="picture"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill>
    <pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${size}/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom>
    </pic:spPr></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>`
}

function tableOf(rows: string[][]): string {
  // The outer sides alone would leave the cells undivided; insideH and insideV draw the lines
  // between them.
  const borders = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
    .map(side => `<w:${side} w:val="single" w:sz="4" w:color="A7B0B7"/>`)
    .join('')
  // A cell must contain a paragraph, so even an empty text gets one. The first row is the head,
  // shaded and bold.
  const cell = (text: string, isHead: boolean) =>
    `<w:tc><w:tcPr><w:tcW w:w="1290" w:type="dxa"/>${isHead ? '<w:shd w:val="clear" w:fill="E6EFFC"/>' : ''}</w:tcPr>
      ${paragraph(run(text, `${isHead ? '<w:b/>' : ''}<w:sz w:val="20"/>`), 60)}</w:tc>`
  const body = rows.map((row, index) => `<w:tr>${row.map(text => cell(text, index === 0)).join('')}</w:tr>`)
  // The width is that of seven cells of 1290, so a table with another number of columns needs
  // another width here.
  return `<w:tbl><w:tblPr><w:tblW w:w="9030" w:type="dxa"/><w:tblBorders>${borders}</w:tblBorders></w:tblPr>
    ${body.join('')}</w:tbl>`
}
