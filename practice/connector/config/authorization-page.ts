// What stands in for a third party's site on which a person authorizes an MCP server.

export function authorizationAddress(origin: string, state: string): string {
  return `${origin}/practice/authorize?${new URLSearchParams({ state })}`
}

/** Where the browser ends up once the person has agreed. */
export function callbackAddress(redirectUri: string, state: string): string {
  return `${redirectUri}?${new URLSearchParams({ code: `granted-${state}`, state })}`
}

/** The page at a path with its query, if it is one of the site's two. */
export function authorizationPage(path: string): string | undefined {
  const [pathname, query] = path.split('?')
  if (pathname === '/practice/callback')
    return page('练习：授权完成', '请复制地址栏里的完整地址，回到 Vantle Agent，粘贴到“授权回调地址”并提交。')
  if (pathname !== '/practice/authorize') return undefined
  const callback = callbackAddress('/practice/callback', new URLSearchParams(query).get('state') ?? '')
  return page('练习：授权 MCP 服务', '这是练习页面，没有真实的账户，也不会授予任何权限。', callback)
}

function page(title: string, text: string, next?: string): string {
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="light dark">
<title>${title}</title>
<style>
  body { max-width: 24em; margin: 20vh auto; padding: 0 16px; font: 16px/1.6 system-ui }
  a { display: inline-block; padding: 10px 24px; border: 1px solid; border-radius: 10px; text-decoration: none }
</style>
<h1>${title}</h1>
<p>${text}</p>
${next ? `<a href="${next.replaceAll('&', '&amp;')}">同意授权</a>` : ''}
</html>`
}
