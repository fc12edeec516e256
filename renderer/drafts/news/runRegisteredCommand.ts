import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'

/** Runs a command of the command palette, if it exists and is enabled. */
export function runRegisteredCommand(id: string): void {
  // Import the commands only when one is run. They depend on the whole app, including this view.
  const run = async () => {
    const [{ listCommands }, { isCommandEnabled, runCommand }, { buildWhenClauseContext }] =
      await Promise.all([
        import('../../shell/commands/listCommands.ts'),
        import('../../shell/commands/command.ts'),
        import('../../shell/commands/buildWhenClauseContext.ts'),
      ])
    const command = listCommands().find((each) => each.id === id)
    if (command && isCommandEnabled(command, buildWhenClauseContext())) runCommand(command)
  }
  ignoreFailure(run())
}
