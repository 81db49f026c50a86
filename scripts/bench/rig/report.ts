/** Prints one line: the median of the values, the worst, and the aim. */
export function report(name: string, values: number[], aim = '', unit = 'ms'): void {
  const sorted = values.toSorted((one, other) => one - other)
  const text = (value: number) => value.toFixed(value < 10 ? 1 : 0).padStart(7)
  const worst = values.length > 1 ? text(sorted.at(-1)!) : ''.padEnd(7)
  console.log(`${name.padEnd(54)}${text(sorted[sorted.length >> 1]!)}${worst} ${unit}  ${aim}`.trimEnd())
}

export async function repeat(times: number, measure: () => Promise<number>): Promise<number[]> {
  const values: number[] = []
  while (values.length < times) values.push(await measure())
  return values
}
