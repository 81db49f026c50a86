/** How much a project has been given. */
export type Wealth = 'rich' | 'plain' | 'poor'

const tables = ['orders', 'customers', 'invoices', 'refunds', 'products', 'stock', 'coupons', 'shipments']
const stages = ['reader', 'mapper', 'checker', 'writer', 'report', 'archive', 'export', 'cleanup']

/** Names for the long tail of a list, 64 at most: "orders-reader", "customers-reader"… */
export function manyNames(count: number): string[] {
  return stages.flatMap(stage => tables.map(table => `${table}-${stage}`)).slice(0, count)
}
