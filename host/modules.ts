import { createBrowserModule } from './browser/browserModule.ts'
import { createCatalogModule } from './catalog/catalogModule.ts'
import { createDevicesModule } from './devices/devicesModule.ts'
import { createContentModule } from './content/contentModule.ts'
import { createEnvironmentsModule } from './environments/environmentsModule.ts'
import { createFilesModule } from './files/filesModule.ts'
import { createForgeModule } from './forge/forgeModule.ts'
import { createGitModule } from './git/gitModule.ts'
import type { CreateHostModule } from './hostModule.ts'
import { createLanguageServersModule } from './languageServers/languageServersModule.ts'
import { createPortsModule } from './ports/portsModule.ts'
import { createPluginsModule } from './plugins/pluginsModule.ts'
import { createMcpModule } from './mcp/mcpModule.ts'
import { createPushModule } from './push/pushModule.ts'
import { createSettingsModule } from './settings/settingsModule.ts'
import { createSkillsModule } from './skills/skillsModule.ts'
import { createTerminalsModule } from './terminals/terminalsModule.ts'
import { createThreadsModule } from './threads/threadsModule.ts'
import { createTrustModule } from './trust/trustModule.ts'
import { createVoiceModule } from './voice/voiceModule.ts'
import { createWindowModule } from './window/windowModule.ts'

/** All modules of the host. Register new ones here. */
export const modules: readonly CreateHostModule[] = [
  createSettingsModule,
  // Before all modules that start programs in projects.
  createTrustModule,
  createCatalogModule,
  createForgeModule,
  createEnvironmentsModule,
  createFilesModule,
  createContentModule,
  createLanguageServersModule,
  createPortsModule,
  createSkillsModule,
  createPluginsModule,
  createMcpModule,
  createTerminalsModule,
  createThreadsModule,
  // Modules close in this order. Git must close after threads, to see the files as the last turns leave them.
  createGitModule,
  createVoiceModule,
  createPushModule,
  createWindowModule,
  createBrowserModule,
  createDevicesModule,
]
