// Runs before the first paint: the theme, the accent and the glass stand on the root element from the first frame.
// It reads the preference store and two getters of the native part, and depends on nothing else.
;(() => {
  const accents = {
    blue: { label: '蓝色', light: '#2463d4', dark: '#8bb8ff', lightFill: '#e6effc', darkFill: '#253954' },
    green: { label: '绿色', light: '#15745f', dark: '#7bd4b1', lightFill: '#e6f1ed', darkFill: '#243f36' },
    rose: { label: '玫红', light: '#b53d66', dark: '#f5a0bd', lightFill: '#f9e9ef', darkFill: '#4b2c38' },
    amber: { label: '琥珀', light: '#946600', dark: '#ebc16a', lightFill: '#faf0d8', darkFill: '#453c27' },
    graphite: { label: '石墨', light: '#596573', dark: '#bdc8d4', lightFill: '#e9edf1', darkFill: '#343b43' },
  }
  const root = document.documentElement
  const bridge = window.Native

  /** A preference; none where the store is forbidden. */
  const stored = key => {
    try {
      return localStorage.getItem(key) ?? ''
    } catch {
      return ''
    }
  }

  const percent = value => {
    const number = String(value ?? '').trim() === '' ? Number.NaN : Number(value)
    return Number.isFinite(number) ? Math.min(100, Math.max(0, Math.round(number))) : 38
  }

  const glassTransparency = () => percent(stored('glassTransparency'))

  const applyGlassTransparency = value => {
    const transparency = percent(value)
    root.style.setProperty('--glass-opacity', String((100 - transparency) / 100))
    return transparency
  }

  const isTheme = value => ['light', 'dark', 'system'].includes(value)

  const chosenTheme = () => {
    const theme = stored('theme')
    if (isTheme(theme)) return theme
    const native = bridge?.themePreference?.()
    if (!isTheme(native)) return 'system'
    try {
      localStorage.setItem('theme', native)
    } catch {
      // It is asked for again next time.
    }
    return native
  }

  /** Applies the user's theme, given whether the system is dark. The native part calls it when the system switches. */
  const setSystemTheme = dark => {
    const theme = chosenTheme()
    const night = theme === 'dark' || (theme === 'system' && Boolean(dark))
    // A browser's own colour scheme works through the style sheet.
    if (theme === 'system' && !bridge?.systemDark) delete root.dataset.theme
    else root.dataset.theme = night ? 'dark' : 'light'

    const name = Object.hasOwn(accents, stored('accent')) ? stored('accent') : 'blue'
    const accent = accents[name]
    root.dataset.accent = name
    root.style.setProperty('--green', night ? accent.dark : accent.light)
    root.style.setProperty('--user', night ? accent.darkFill : accent.lightFill)
  }

  Object.assign(window, { ACCENTS: accents, glassTransparency, applyGlassTransparency, setSystemTheme })
  applyGlassTransparency(glassTransparency())
  if (bridge?.systemDark) setSystemTheme(bridge.systemDark())
  else {
    const scheme = matchMedia('(prefers-color-scheme: dark)')
    setSystemTheme(scheme.matches)
    scheme.addEventListener('change', () => setSystemTheme(scheme.matches))
  }

  // It is still there when all has been fetched: one of the first files has not come.
  window.addEventListener('load', () => {
    const notice = document.getElementById('not-started')
    if (!notice) return
    notice.style.visibility = 'visible'
    // A link may be answered from the browser's cache, with a page whose files the site no longer has.
    notice.querySelector('a').onclick = () => {
      location.reload()
      return false
    }
  })
})()
