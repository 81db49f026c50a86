/*
 * Draws the settings section for theme, accent colour, glass transparency, chat font size and
 * reduced motion, above a sample conversation in which they show. Handlers store or apply a value
 * and then call `draw`, after which the returned function builds the template afresh from what is
 * held: the stored preference, the dataset of the root element or the font module. The glass value
 * is the exception, kept in a variable of the section. Theme and accent go through `repaint`,
 * which settles light or dark before it draws.
 */
import { html, nothing } from 'lit-html'
import type { ThemePreference } from '../shell/bridge'
import { chatFontSize, largestFont, setChatFontSize, smallestFont } from '../shell/frame/chat-font'
import { sliderField, switchField, tabs } from '../shell/frame/fields'
import { icon } from '../shell/frame/icons'
import { readText, writePreference } from '../shell/host'
import { answerOf, attempt, heading, type Section } from './section'

// Of `public/assets/theme.js`, which has run before the first paint.
declare const ACCENTS: Record<string, { label: string; light: string }>
declare function setSystemTheme(dark: boolean): void
declare function glassTransparency(): number
declare function applyGlassTransparency(value: number): number

/**
 * The keys double as the list of valid themes: `themeButtons` checks the stored text against them.
 */
const themes: Record<ThemePreference, string> = { system: '跟随系统', light: '浅色', dark: '深色' }

export const appearance: Section = ({ draw }) => {
  const root = document.documentElement
  let glass = glassTransparency()

  // The preference has to be written before `repaint`, because `themeButtons` reads the choice
  // back from storage. The native call is not awaited, so the page changes without waiting for the
  // phone.
  function chooseTheme(theme: ThemePreference): void {
    writePreference('theme', theme)
    void attempt(() => globalThis.Native?.setTheme?.(theme))
    repaint()
  }

  function chooseAccent(name: string): void {
    writePreference('accent', name)
    repaint()
  }

  function repaint(): void {
    // `??` passes over null and undefined alone: a native answer of `false` stands, even where the
    // browser's own query says dark.
    const dark = answerOf(() => globalThis.Native?.systemDark?.())
    setSystemTheme(dark ?? matchMedia('(prefers-color-scheme: dark)').matches)
    draw()
  }

  function themeButtons() {
    const stored = readText('theme')
    // Stored text that is no key, such as 'sepia', falls back to 'system'. `Object.hasOwn` also
    // keeps inherited names such as 'toString' from passing as a theme.
    const chosen = Object.hasOwn(themes, stored) ? (stored as ThemePreference) : 'system'
    return tabs(themes, chosen, chooseTheme, false, '主题')
  }

  function swatches() {
    return Object.entries(ACCENTS).map(([name, { label, light }]) => {
      const chosen = name === root.dataset.accent
      return html`<button class="swatch" type="button" style="--swatch:${light}" title=${label} aria-label=${label}
        aria-pressed=${chosen} @click=${() => chooseAccent(name)}>${chosen ? icon('check') : nothing}</button>`
    })
  }

  // Runs while the slider moves: it applies the value and keeps the number that comes back for the
  // next drawing. The preference is written in `release`, so a drag doesn't store its steps in
  // between.
  function moveGlass(value: number): void {
    glass = applyGlassTransparency(value)
    draw()
  }

  function moveFont(size: number): void {
    setChatFontSize(size)
    draw()
  }

  function reduceMotion(on: boolean): void {
    writePreference('reduceMotion', String(on))
    // The switch takes its state from this attribute and not from the preference, so without this
    // line the next drawing would show the old state. Dataset values are strings, hence the
    // comparison with 'true' in the template.
    root.dataset.reduceMotion = String(on)
    draw()
  }

  // `sample` is a const declared further down. That works because it is read when a drawing runs,
  // not while the module is still being evaluated.
  return () => html`
    ${heading('palette', '外观', { repeats: true })}
    ${sample}
    <div class="sheet settings">
      <div class="setting">
        <span class="name">主题</span>
        ${themeButtons()}
      </div>
      <div class="setting">
        <span class="name">主题色</span>
        <div class="swatches" role="group" aria-label="主题色">${swatches()}</div>
      </div>
      ${sliderField({
        id: 'glass-transparency',
        label: '毛玻璃透明度',
        range: { min: 0, max: 100 },
        value: glass,
        unit: '%',
        change: moveGlass,
        release: value => writePreference('glassTransparency', applyGlassTransparency(value)),
      })}
      ${sliderField({
        id: 'chat-font-size',
        label: '聊天字号',
        range: { min: smallestFont, max: largestFont },
        value: chatFontSize(),
        unit: 'px',
        change: moveFont,
      })}
      ${switchField({
        id: 'reduce-motion',
        label: '减少动画',
        value: root.dataset.reduceMotion === 'true',
        change: reduceMotion,
      })}
    </div>`
}

/** A conversation that slides under a piece of glass: each setting shows in it. */
const sample = html`<div class="appearance-sample" aria-hidden="true">
  <p class="me">弱网下的超时修好了吗？</p>
  <p>修好了。重试沿用同一个 <code>state</code>，弱信号下的失败率从 18.3% 降到 0.4%。</p>
  <p class="me behind">好，合并吧</p>
  <div class="glass">${icon('plus')}<span>发送消息</span></div>
</div>`
