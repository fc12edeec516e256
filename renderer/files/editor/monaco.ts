import { errorHandler } from 'monaco-editor/base/common/errors'
import { editor, languages } from 'monaco-editor/editor'
// oxlint-disable-next-line import/default -- the build makes a constructor of it
import EditorWorker from 'monaco-editor/editor/editor.worker?worker'
import 'monaco-editor/features/register.all'
import 'monaco-editor/languages/definitions/register.all'
// oxlint-disable-next-line import/default -- the build makes a constructor of it
import JsonWorker from 'monaco-editor/languages/features/json/json.worker?worker'
import { jsonDefaults } from 'monaco-editor/languages/features/json/register'
import './editorMarks.css'

export const EDITOR_OPTIONS: editor.IStandaloneEditorConstructionOptions = {
  fontFamily: "'Geist Mono Variable', ui-monospace, monospace",
  codeLensFontFamily: "'Geist Variable', ui-sans-serif, sans-serif",
  fontSize: 13,
  lineHeight: 20,
  minimap: { enabled: false },
  scrollBeyondLastLine: false,
  wordWrap: 'on',
  automaticLayout: true,
  padding: { top: 4, bottom: 4 },
  renderLineHighlightOnlyWhenFocus: true,
  overviewRulerLanes: 0,
  overviewRulerBorder: false,
  hideCursorInOverviewRuler: true,
  scrollbar: {
    verticalScrollbarSize: 10,
    horizontalScrollbarSize: 10,
    verticalSliderSize: 8,
    horizontalSliderSize: 8,
  },
  contextmenu: true,
  tabSize: 2,
  renderFinalNewline: 'on',
  // Suggestions could make Enter insert a word instead of a new line.
  wordBasedSuggestions: 'off',
  // The editor would highlight every typographic dash and apostrophe.
  unicodeHighlight: { ambiguousCharacters: false },
  // The editor's question about rare characters is a `window.confirm`, which blocks the whole window.
  unusualLineTerminators: 'off',
  // The editor's background is transparent, so sticky lines would overlap the text.
  stickyScroll: { enabled: false },
}

/** The same colors as in diffs and in the code blocks of an agent's answer. */
const TOKEN_COLORS = [
  { tokens: ['keyword'], light: 'b91c28', dark: 'ff7b72' },
  {
    // Include the tokens for specific languages. Otherwise they keep the base theme's colors, such as red for
    // strings in SQL.
    tokens: [
      'string',
      'regexp',
      'attribute.value',
      'string.value.json',
      'string.sql',
      'string.yaml',
      'string.html',
    ],
    light: '0a3069',
    dark: 'a5d6ff',
  },
  {
    tokens: ['number', 'constant', 'variable', 'attribute.name', 'predefined.sql'],
    light: '0550ae',
    dark: '79c0ff',
  },
  { tokens: ['type'], light: '953800', dark: 'ffa657' },
  { tokens: ['tag', 'string.key.json'], light: '116329', dark: '7ee787' },
  { tokens: ['comment'], light: '59636e', dark: '8b949e' },
  // Show invalid tokens as plain text. The grammars use this type for everything that they don't support,
  // such as umlauts in names.
  { tokens: ['invalid'], light: '000000', dark: 'd4d4d4' },
]

let isSetUp = false

/** Configures the editor. Must be called before the first one is created, and only works once per window. */
export function setUpMonaco(): void {
  if (isSetUp) return
  isSetUp = true
  globalThis.MonacoEnvironment = {
    getWorker: (_id, label) => (label === 'json' ? new JsonWorker() : new EditorWorker()),
  }
  // The editor would rethrow its internal errors globally, so that a failed hover would crash the app.
  errorHandler.unexpectedErrorHandler = (error) => console.warn('[editor]', error)
  jsonDefaults.setDiagnosticsOptions({
    validate: true,
    comments: 'ignore',
    trailingCommas: 'ignore',
    // The app doesn't load the schemas that files refer to.
    schemaRequest: 'ignore',
  })
  for (const id of ['makefile', 'ignore']) {
    languages.register({ id })
    languages.setLanguageConfiguration(id, { comments: { lineComment: '#' } })
    languages.setMonarchTokensProvider(id, {
      tokenizer: {
        root: [
          [/^\s*#.*/, 'comment'],
          [/^[\w.%/-]+(?=\s*:)/, 'keyword'],
          [/\$[({][^)}]*[)}]/, 'variable'],
        ],
      },
    })
  }
  defineEditorTheme('dark', 'vs-dark', '#ffffff')
  defineEditorTheme('light', 'vs', '#000000')
  // Measure again after the fonts have loaded. With the widths of the fallback font, the cursor would be in
  // the wrong place.
  document.fonts.addEventListener('loadingdone', () => editor.remeasureFonts())
}

/** Uses transparent backgrounds, so that the pane's own background is visible. */
function defineEditorTheme(appearance: 'light' | 'dark', base: editor.BuiltinTheme, ink: string): void {
  const rules = TOKEN_COLORS.flatMap((color) =>
    color.tokens.map((token) => ({ token, foreground: color[appearance] })),
  )
  const none = '#00000000'
  const colors = {
    'editor.background': none,
    'editorGutter.background': none,
    'editor.lineHighlightBackground': `${ink}08`,
    'editor.lineHighlightBorder': none,
    'editor.selectionBackground': `${ink}24`,
    'editor.inactiveSelectionBackground': `${ink}14`,
    'editor.wordHighlightBackground': `${ink}12`,
    'editor.wordHighlightTextBackground': `${ink}12`,
    'editor.wordHighlightStrongBackground': `${ink}1c`,
    'editorLineNumber.foreground': `${ink}90`,
    'editorLineNumber.activeForeground': ink,
    'editorCodeLens.foreground': `${ink}b0`,
    'scrollbarSlider.background': `${ink}1a`,
    'scrollbarSlider.hoverBackground': `${ink}2a`,
    'scrollbarSlider.activeBackground': `${ink}3a`,
    'scrollbar.shadow': none,
    'editorOverviewRuler.border': none,
    focusBorder: none,
  }
  editor.defineTheme(`quorvane-${appearance}`, { base, inherit: true, rules, colors })
}
