import { i18n } from '../../frame/text/i18n.ts'

const TABLES: Record<string, () => Promise<unknown>> = {
  de: () => import('monaco-editor/nls/lang/de'),
  es: () => import('monaco-editor/nls/lang/es'),
  fr: () => import('monaco-editor/nls/lang/fr'),
  ja: () => import('monaco-editor/nls/lang/ja'),
  ko: () => import('monaco-editor/nls/lang/ko'),
  pl: () => import('monaco-editor/nls/lang/pl'),
  'pt-BR': () => import('monaco-editor/nls/lang/pt-br'),
  ru: () => import('monaco-editor/nls/lang/ru'),
  tr: () => import('monaco-editor/nls/lang/tr'),
  'zh-CN': () => import('monaco-editor/nls/lang/zh-cn'),
}

/**
 * Loads the translations for the editor's own menus and search. Call this before loading the editor's code,
 * which reads them only once. So a change of the language applies after the next start.
 */
export async function loadEditorTexts(): Promise<void> {
  // If the texts can't be loaded, the editor uses its English ones.
  await TABLES[i18n.locale]?.().catch(() => {})
}
