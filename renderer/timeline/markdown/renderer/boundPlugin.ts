import type { Plugin, Processor } from 'unified'

/**
 * A plugin that has its options already. For each block of a text the renderer writes out all options, to find the parser
 * that belongs to them: with the sanitiser's lists that took a third of a block's time.
 */
export function boundPlugin<Options>(
  plugin: (this: Processor, options: Options) => unknown,
  options: Options,
): Plugin {
  return function (this: Processor) {
    return plugin.call(this, options)
  } as Plugin
}
