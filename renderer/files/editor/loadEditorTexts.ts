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
 * The texts of the editor's own menus and search. It reads them while its code loads, so this comes before that, and
 * another language shows there after the next start.
 */
export async function loadEditorTexts(): Promise<void> {
  // English will do.
  await TABLES[i18n.locale]?.().catch(() => {})
}
