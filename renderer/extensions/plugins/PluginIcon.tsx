import { notBuiltView } from '../../contracts/notBuilt.ts'

export const PluginIcon = notBuiltView<{ pluginId: string; className?: string }>('plugin icon')
