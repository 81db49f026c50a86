/*
 * Turns icon names into inline SVG, from lucide's shape data and three shapes drawn here.
 * iconMarkup builds the text, icon wraps it in a cached lit-html template, and fillIcons puts it
 * in place of the marks in a page's text. The keys of one table are the names for all three ways,
 * so a new entry there is enough to make an icon usable.
 */
import type { TemplateResult } from 'lit-html'
import { html } from 'lit-html'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import {
  AppWindow,
  Archive,
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  ArrowUpToLine,
  Bell,
  BookText,
  Brain,
  Check,
  CheckCheck,
  ChevronDown,
  ChevronRight,
  Circle,
  CircleAlert,
  CircleCheck,
  CircleX,
  Copy,
  CornerUpLeft,
  Download,
  DownloadCloud,
  Ellipsis,
  ExternalLink,
  File,
  FileDiff,
  FileText,
  Folder,
  FolderOpen,
  FolderPlus,
  Gauge,
  GitBranch,
  Globe,
  GlobeLock,
  HardDrive,
  History,
  House,
  Image,
  Info,
  Link,
  ListChecks,
  ListEnd,
  ListTree,
  ListX,
  LoaderCircle,
  LogIn,
  LogOut,
  Menu,
  MessageCircleQuestion,
  MessageSquare,
  MessagesSquare,
  Minus,
  Network,
  Palette,
  PanelLeft,
  PanelsTopLeft,
  Paperclip,
  Pencil,
  Play,
  PlugZap,
  Plus,
  Quote,
  RefreshCw,
  Search,
  Send,
  Server,
  ServerCog,
  Settings,
  Shield,
  ShieldAlert,
  SlidersHorizontal,
  Sparkles,
  Square,
  SquareTerminal,
  Star,
  Sun,
  Target,
  Terminal,
  Trash2,
  Undo2,
  Upload,
  Users,
  Webhook,
  Wrench,
  X,
} from 'lucide'

/**
 * An icon is a list of SVG elements, each a tag with its attributes. Lucide's icons have this form
 * too, which lets both kinds share one table.
 */
type Shape = [tag: string, attributes: Record<string, string | number | undefined>][]

/**
 * A key is also written to data-lucide and used in the marks of index.html, so renaming one must
 * reach the styles and the page as well. For fillIcons to find it, a key may hold only letters,
 * digits, underscores and hyphens. Shapes drawn here have to fit the same view box of 24 by 24 as
 * the others.
 */
const shapes = {
  'agent-claude': [
    ['path', { d: 'M8.5 4.5c-4.2 4.2-4.2 10.8 0 15M15.5 4.5c4.2 4.2 4.2 10.8 0 15' }],
    ['path', { 'stroke-width': 3.4, d: 'M12 12h.01' }],
  ],
  'agent-codex': [
    ['path', { d: 'M8.5 5H5v14h3.5M15.5 5H19v14h-3.5' }],
    ['path', { 'stroke-width': 3.4, d: 'M12 12h.01' }],
  ],
  'logo-mark': [
    ['path', { d: 'M5 5.5 12 15.5 19 5.5' }],
    ['path', { d: 'M9 20.5h6' }],
  ],
  'app-window': AppWindow,
  archive: Archive,
  'arrow-down': ArrowDown,
  'arrow-left': ArrowLeft,
  'arrow-right': ArrowRight,
  'arrow-up': ArrowUp,
  'arrow-up-to-line': ArrowUpToLine,
  bell: Bell,
  'book-text': BookText,
  brain: Brain,
  check: Check,
  'check-check': CheckCheck,
  'chevron-down': ChevronDown,
  'chevron-right': ChevronRight,
  circle: Circle,
  'circle-alert': CircleAlert,
  'circle-check': CircleCheck,
  'circle-x': CircleX,
  copy: Copy,
  'corner-up-left': CornerUpLeft,
  download: Download,
  'download-cloud': DownloadCloud,
  ellipsis: Ellipsis,
  'external-link': ExternalLink,
  file: File,
  'file-diff': FileDiff,
  'file-text': FileText,
  folder: Folder,
  'folder-open': FolderOpen,
  'folder-plus': FolderPlus,
  gauge: Gauge,
  'git-branch': GitBranch,
  globe: Globe,
  'globe-lock': GlobeLock,
  'hard-drive': HardDrive,
  history: History,
  house: House,
  image: Image,
  info: Info,
  link: Link,
  'list-checks': ListChecks,
  'list-end': ListEnd,
  'list-tree': ListTree,
  'list-x': ListX,
  'loader-circle': LoaderCircle,
  'log-in': LogIn,
  'log-out': LogOut,
  menu: Menu,
  'message-circle-question': MessageCircleQuestion,
  'message-square': MessageSquare,
  'messages-square': MessagesSquare,
  minus: Minus,
  network: Network,
  palette: Palette,
  'panel-left': PanelLeft,
  'panels-top-left': PanelsTopLeft,
  paperclip: Paperclip,
  pencil: Pencil,
  play: Play,
  'plug-zap': PlugZap,
  plus: Plus,
  quote: Quote,
  'refresh-cw': RefreshCw,
  search: Search,
  send: Send,
  server: Server,
  'server-cog': ServerCog,
  settings: Settings,
  shield: Shield,
  'shield-alert': ShieldAlert,
  'sliders-horizontal': SlidersHorizontal,
  sparkles: Sparkles,
  square: Square,
  'square-terminal': SquareTerminal,
  star: Star,
  sun: Sun,
  target: Target,
  terminal: Terminal,
  'trash-2': Trash2,
  'undo-2': Undo2,
  upload: Upload,
  users: Users,
  webhook: Webhook,
  wrench: Wrench,
  x: X,
} satisfies Record<string, unknown>

/**
 * `satisfies` checks the table without widening it, so this is the union of its exact keys, and a
 * misspelt name in code does not compile.
 */
export type IconName = keyof typeof shapes

/**
 * Filled at first use and never emptied. It grows with the pairs of name and class in use, not
 * with the number of icons on the page.
 */
const drawn = new Map<string, TemplateResult>()

/** An icon. It is one template for each name, so that drawing again leaves it alone; styles select it by its name. */
export function icon(name: IconName, className = ''): TemplateResult {
  // The class belongs to the key, as it changes the markup: "check" alone is kept as "check " and
  // with the class "big" as "check big". No name holds a space, so two pairs cannot share a key.
  const key = `${name} ${className}`
  let template = drawn.get(key)
  if (!template) {
    // unsafeHTML parses the text as markup and escapes nothing, so className must be plain class
    // names from code, never text from a message.
    template = html`${unsafeHTML(iconMarkup(name, className))}`
    drawn.set(key, template)
  }
  return template
}

/** The same icon for the few places that make text markup. */
export function iconMarkup(name: IconName, className = ''): string {
  // The cast gives the differing entries one type to map over. Each element becomes one
  // self-closing tag with its attributes in the order of the table: "logo-mark" gives two paths,
  // the second with "M9 20.5h6" as its d. Values are written as they are, so none may hold a
  // double quote.
  const parts = (shapes[name] as Shape).map(
    ([tag, attributes]) =>
      `<${tag} ${Object.entries(attributes)
        .map(([key, value]) => `${key}="${value}"`)
        .join(' ')}/>`,
  )
  const classes = className ? `lucide ${className}` : 'lucide'
  // aria-hidden keeps the drawing from screen readers, so a button that shows only an icon needs a
  // label of its own.
  return `<svg class="${classes}" data-lucide="${name}" viewBox="0 0 24 24" aria-hidden="true">${parts.join('')}</svg>`
}

/** Draws the `{icon name}` marks of index.html. */
export function fillIcons(page: string): string {
  // The captured word is the name: the mark {icon menu} becomes the drawing of Menu. Its type is
  // not checked when this runs, and a name that the table lacks makes iconMarkup throw instead of
  // leaving a gap.
  return page.replace(/\{icon ([\w-]+)\}/g, (_, name: IconName) => iconMarkup(name))
}
