import type { TourStops } from '../harness/walkStop.ts'
import {
  addDecidedExperiment,
  button,
  composeExperiment,
  judge,
  runExperiment,
  withJudge,
} from '../steps/experiments.ts'
import { hoverAndClick } from '../steps/hoverUntil.ts'

export const stops: TourStops = {
  draft: { on: ['desktop'], reach: composeExperiment },
  verdict: {
    on: ['desktop'],
    ...withJudge,
    async reach(app) {
      await runExperiment(app)
      await judge(app)
    },
  },
  decided: {
    on: ['desktop'],
    seed: addDecidedExperiment,
    async reach(app) {
      await hoverAndClick(button(app, 'Warn of spring tides'), button(app, 'Open experiment'))
      await button(app, 'Use Bakers for new threads').waitFor()
      await app.press(button(app, 'Save as a crew'))
      await app.page.getByRole('textbox', { name: 'Crew name' }).waitFor()
    },
  },
}
