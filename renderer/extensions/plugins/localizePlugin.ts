/*
 * Combines a plugin's record with the texts that the user sees. Built-in plugins take their names
 * and descriptions from the translated tables here, and the others from their own manifest data,
 * with raw names as the last resort. The original record stays attached to the result, so callers
 * can act on it and look plugins up by their untranslated name. The texts are messages that are
 * translated on each call, not when the module loads.
 */
import type { PluginEntry } from '../../contracts/records/extensions/plugin.ts'
import type { SkillEntry } from '../../contracts/records/extensions/skill.ts'
import { type Message, msg, t } from '../../frame/text/t.ts'
import { pluginCategoryLabel, pluginCategoryOf } from './pluginCategories.ts'

/**
 * The id is the stable key, a skill's folder or a server's id. The name is only for display and
 * may be translated.
 */
type Described = { id: string; name: string; description?: string | undefined }

export type LocalizedPlugin = {
  plugin: PluginEntry
  name: string
  description: string | undefined
  /**
   * The label, not the key. A missing or unrecognized category gets the label of 'other'.
   */
  category: string
  skills: Described[]
  /**
   * The built-in servers come first, followed by the plugin's own. Only the latter have a
   * description: the command of a stdio server or the address of another one.
   */
  mcpServers: Described[]
}

/**
 * Holds untranslated messages, which must go through t before they are shown.
 */
type BuiltInTexts = {
  name: Message
  description: Message
  /** The texts of the plugin's skills, keyed by folder. A skill without a name has the plugin's name. */
  skills?: Readonly<Record<string, { name?: Message; description?: Message }>>
}

const TERMINALS = msg('Terminals')
const DEVICES = msg('Devices')

/** The translated texts of built-in plugins. All others define their texts in their manifest. */
const BUILT_IN_PLUGINS: Readonly<Record<string, BuiltInTexts>> = {
  'app-controls': {
    name: msg('Quorvane controls'),
    description: msg('Agents work with threads, projects and settings for you.'),
    skills: {
      'app-controls': { description: msg('Find and run what Quorvane can do.') },
      commit: { name: msg('Commit'), description: msg('Commit the changes of this thread.') },
      'create-pr': { name: msg('Create a pull request'), description: msg('Push and open a pull request.') },
      finalize: { name: msg('Finish up'), description: msg('Check, commit and submit the work.') },
    },
  },
  terminal: {
    name: TERMINALS,
    description: msg('Agents read what your terminals show.'),
    skills: { 'terminal-inspection': { description: msg('Read the output of open terminals.') } },
  },
  devices: {
    name: DEVICES,
    description: msg('Agents control connected devices.'),
    skills: { 'device-control': { description: msg('Agents control connected devices.') } },
  },
  'browser-tools': {
    name: msg('Browser'),
    description: msg('Agents use the built-in browser.'),
    skills: {
      'browser-control': { name: msg('Control the browser'), description: msg('Open, read and test pages.') },
    },
  },
  'chrome-tools': {
    name: msg('Chrome'),
    description: msg('Agents use your own Chrome.'),
    skills: {
      'chrome-control': {
        name: msg('Control Chrome'),
        description: msg('Work in pages where you are signed in.'),
      },
    },
  },
  'computer-use': {
    name: msg('Computer use'),
    description: msg('Agents use the programs on this machine.'),
    skills: { 'computer-use': { description: msg('See the screen, click and type.') } },
  },
  'subagent-delegation': {
    name: msg('Crossagents'),
    description: msg('Agents delegate work to other agents.'),
    skills: { 'subagent-delegation': { description: msg('Choose a helper and give it a task.') } },
  },
  github: { name: msg('GitHub'), description: msg('Agents work with issues and pull requests on GitHub.') },
  outlook: { name: msg('Outlook'), description: msg('Agents work with your mail and calendar in Outlook.') },
}

/** The names of the built-in MCP servers on the pages of plugins. */
const BUILT_IN_SERVERS: Readonly<Record<string, Message>> = {
  browser: msg('Browser'),
  chrome: msg('Chrome'),
  'computer-use': msg('Computer use'),
  crossagents: msg('Crossagents'),
  'app-controls': msg('Quorvane controls'),
}

/** Call this during a render, because the result depends on the current language. */
export function localizePlugin(plugin: PluginEntry): LocalizedPlugin {
  const { quorvane, manifest } = plugin
  // Every source except these two counts as built in. A user's plugin that is called 'github'
  // therefore keeps its own texts.
  const isBuiltIn = plugin.source !== 'user' && plugin.source !== 'project'
  // The check for an own property matters because a name such as 'constructor' would otherwise
  // find a member that each object inherits. Without an entry, the result is false or undefined,
  // and the manifest's texts apply.
  const own = isBuiltIn && Object.hasOwn(BUILT_IN_PLUGINS, plugin.name) && BUILT_IN_PLUGINS[plugin.name]
  const name = own ? t(own.name) : (quorvane.title ?? plugin.name)
  return {
    plugin,
    name,
    description: own ? t(own.description) : manifest.description,
    category: pluginCategoryLabel(pluginCategoryOf(quorvane.category) ?? 'other'),
    skills: plugin.skills.map(({ folder }) => {
      const texts = own && own.skills?.[folder]
      // The manifest's data is spread last, so it can replace the folder as the name and add a
      // description. If it has none for this folder, the folder's name remains.
      if (!texts) return { id: folder, name: folder, ...quorvane.skills?.[folder] }
      const { description } = texts
      // In the plugin 'terminal', the skill 'terminal-inspection' has no name of its own and shows
      // as 'Terminals'. In 'app-controls', the skill 'commit' shows as 'Commit'.
      return {
        id: folder,
        name: texts.name ? t(texts.name) : name,
        ...(description && { description: t(description) }),
      }
    }),
    mcpServers: [
      ...(quorvane.builtInMcpServerIds ?? []).map((id) => {
        const label = BUILT_IN_SERVERS[id]
        // The server 'app-controls' also appears in the plugins 'terminal' and 'devices'. There it
        // takes the plugin's name, because 'Quorvane controls' would point to another plugin.
        const isOwnName = id === 'app-controls' && ['terminal', 'devices'].includes(plugin.name)
        // An id without a label is shown unchanged.
        return { id, name: isOwnName ? name : label ? t(label) : id }
      }),
      ...plugin.mcpServers.map(({ name: server, entry }) => ({
        id: server,
        name: server,
        description: entry.type === 'stdio' ? entry.command : entry.url,
      })),
    ],
  }
}

/**
 * Returns the plugin of a skill, and the skill's name there. Both are undefined for a skill that isn't part
 * of a plugin.
 */
export function findLocalizedPluginSkill(
  plugins: readonly LocalizedPlugin[],
  { pluginId, folderName }: Pick<SkillEntry, 'pluginId' | 'folderName'>,
): { plugin?: LocalizedPlugin | undefined; skill?: Described | undefined } {
  // Compares the untranslated name, so the match doesn't depend on the language.
  const plugin = plugins.find((each) => each.plugin.name === pluginId)
  // If the plugin is found but has no skill with that folder, only the skill is undefined.
  return { plugin, skill: plugin?.skills.find(({ id }) => id === folderName) }
}
