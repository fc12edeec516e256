/*
 * Declares the form that keeps an unsaved theme draft together with the theme it started from.
 */
import * as z from 'zod'
import { flag, lazy, text } from '../../../contracts/kit.ts'
import { CustomThemeSchema, type ThemePalette } from '../../../contracts/settings/customTheme.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/** The colors may be incomplete, because the user is still typing them. */
const PaletteSchema = lazy(() =>
  z.custom<ThemePalette>(
    (value) => z.record(text, z.union([text, flag]).optional()).safeParse(value).success,
  ),
)

/**
 * The starting theme must be complete, because the editor merges against it on saving. The draft
 * may hold an empty name and unfinished colors.
 */
export const typedTheme = createTypedForm(
  'theme',
  lazy(() =>
    z.object({
      initial: CustomThemeSchema,
      theme: CustomThemeSchema.extend({ label: text, light: PaletteSchema, dark: PaletteSchema }),
    }),
  ),
)
