/**
 * Builds a three-page PDF as one string, with a bar chart on the second page. reportPdf arranges
 * the drawings, page, chinese and latin write them as PDF operators, and pdfOf numbers the objects
 * and appends the cross-reference table. All that is written must stay ASCII, because pdfOf takes
 * string lengths for byte counts.
 */
const rates: [network: string, percent: number][] = [
  ['无线网络', 0.1],
  ['移动网络良好', 0.6],
  ['移动网络拥挤', 6.2],
  ['弱信号', 18.3],
]

/** Three pages of Chinese in a font that is not embedded: no reader draws them without the character maps. */
export function reportPdf(): string {
  const bars = rates.map(([network, percent], index) => {
    const y = 600 - 56 * index
    // A rate of 0.1 would give a bar of 1.6 points, so it is widened to 2. The largest, 18.3,
    // gives 292.8 and puts its label at x 472.8, still inside the 595-point page.
    const width = Math.max(2, percent * 16)
    const bar = `0.14 0.39 0.83 rg 170 ${y - 6} ${width} 24 re f`
    return [chinese(network, 72, y, 14), bar, latin(`${percent}%`, 180 + width, y, 14)].join('\n')
  })
  return pdfOf([
    page('登录超时分析报告', [
      '弱网下的登录失败来自重试，而不是超时本身。',
      '回调请求只等三秒，而令牌交换要走两次往返。',
      '超时之后，前端带着新的凭据重试，旧的授权随即作废。',
      '只改一处，失败率就能降到百分之一以下。',
    ]),
    [page('各种网络下的失败率', ['样本取自上一周的两万八千次登录。']), ...bars].join('\n'),
    page('做法', [
      '一、超时放宽到十秒，只重试网络错误。',
      '二、重试沿用同一份凭据。',
      '三、发布后观察一周。',
    ]),
  ])
}

function page(title: string, lines: string[]): string {
  const text = lines.map((line, index) => chinese(line, 72, 680 - 32 * index, 16))
  return [chinese(title, 72, 744, 28), '0.14 0.39 0.83 rg 72 722 451 2 re f', ...text].join('\n')
}

function chinese(text: string, x: number, y: number, size: number): string {
  // Four hex digits for each character match the two-byte codes of UniGB-UCS2-H: 一 becomes 4e00,
  // and the stream stays ASCII.
  const codes = [...text].map(character => character.charCodeAt(0).toString(16).padStart(4, '0'))
  return `0.1 g BT /Song ${size} Tf ${x} ${y} Td <${codes.join('')}> Tj ET`
}

/**
 * The text stands in a PDF literal string, so parentheses or backslashes in it would need escaping
 * first.
 */
const latin = (text: string, x: number, y: number, size: number) =>
  `0.3 g BT /Sans ${size} Tf ${x} ${y} Td (${text}) Tj ET`

function pdfOf(pages: string[]): string {
  // Catalog, page tree and two fonts take the numbers 1 to 4. Each page then takes two, so the
  // second page is object 7 and its stream object 8.
  const firstPage = 5
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${pages.length} /MediaBox [0 0 595 842]
      /Kids [${pages.map((_, index) => `${firstPage + 2 * index} 0 R`).join(' ')}]
      /Resources << /Font << /Song 3 0 R /Sans 4 0 R >> >> >>`,
    `<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [
      << /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light
        /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >>
        /FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 6 /ItalicAngle 0
          /FontBBox [-25 -254 1000 880] /Ascent 880 /Descent -120 /CapHeight 880 /StemV 93 >> >> ] >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    ...pages.flatMap((drawing, index) => {
      const stream = `${drawing}\n${latin(`${index + 1} / ${pages.length}`, 284, 48, 11)}`
      return [
        `<< /Type /Page /Parent 2 0 R /Contents ${firstPage + 2 * index + 1} 0 R >>`,
        `<< /Length ${stream.length} >>\nstream\n${stream}\nendstream`,
      ]
    }),
  ]
  let file = '%PDF-1.4\n'
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`
  for (const [index, object] of objects.entries()) {
    // The offset must be read before the object is appended, and an entry must fill exactly 20
    // bytes, the space before the line break included.
    table += `${String(file.length).padStart(10, '0')} 00000 n \n`
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
  }
  return `${file}${table}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`
}
