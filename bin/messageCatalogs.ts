import { compileMessage } from '@lingui/message-utils/compileMessage'
import type { Plugin } from 'vite'

/**
 * Turns `locales/<code>/<folder>.json` into compiled messages. Raw catalogs would leave placeholders
 * unfilled in production builds, where the message compiler is left out.
 */
export function messageCatalogs(): Plugin {
  return {
    name: 'quorvane-message-catalogs',
    enforce: 'pre',
    transform(code, id) {
      if (!/\/locales\/[\w-]+\/[\w-]+\.json$/.test(id)) return
      const messages = JSON.parse(code) as Record<string, string>
      const compiled = Object.entries(messages).map(([key, text]) => [key, compileMessage(text)])
      return {
        code: `export default ${JSON.stringify(Object.fromEntries(compiled))}`,
        map: null,
        moduleType: 'js',
      }
    },
  }
}
