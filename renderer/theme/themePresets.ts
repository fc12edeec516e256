/*
 * Holds the built-in themes as compact strings of colours and parses them into palettes when the
 * module loads. Each preset pairs a light palette with a dark one, and the optional parts of a
 * palette stay unset where a theme doesn't give them, so that deriveThemePalette can fall back to
 * the theme's other colours.
 */
import type { ThemePalette } from '../contracts/settings/customTheme.ts'

/**
 * Both palettes are required, so a preset has colours for either appearance.
 */
export interface ThemePreset {
  id: string
  label: string
  light: ThemePalette
  dark: ThemePalette
}

/** Parses a theme's colours. The comment above the default theme shows their order. */
function palette(colors: string, content?: string): ThemePalette {
  // The position alone decides what a colour is for. Separate the colours with exactly one space:
  // a second space would produce an empty entry and shift the rest by one. A missing colour among
  // the first six becomes an empty string without an error, whereas a missing sidebar stays
  // undefined, and deriveThemePalette then uses the surface.
  const [bg = '', surface = '', fg = '', accent = '', accentFg = '', border = '', sidebar] = colors.split(' ')
  // The content key is left out if no second argument is given, and the background then serves as
  // the content colour. The light GitHub theme passes #ffffff to set its content apart from
  // #f6f8fa, while the dark one passes nothing and gets #0d1117 for both.
  return { bg, surface, fg, accent, accentFg, border, sidebar, ...(content && { content }) }
}

/** The built-in themes, in the order in which users choose from them. */
export const THEME_PRESETS: readonly ThemePreset[] = [
  {
    id: 'default',
    label: 'Quorvane',
    //              bg      surface fg      accent  accentFg border sidebar   content
    light: palette('#f1f1f4 #fafafb #18181b #5f6cd9 #ffffff #cacace #ececef', '#f6f6f9'),
    dark: palette('#070709 #0e0e14 #fafafa #8892ef #0a0a12 #24242e #0e0e14', '#0b0b11'),
  },
  {
    id: 'quorvane-legacy',
    label: 'Quorvane Legacy',
    light: palette('#f1f1f4 #fafafb #18181b #478cc4 #ffffff #cacace #ececef', '#f6f6f9'),
    dark: palette('#141416 #1a1a1c #fcfcfc #88bae4 #111113 #303033 #1a1a1c', '#161618'),
  },
  {
    id: 'catppuccin',
    label: 'Catppuccin',
    light: palette('#eff1f5 #e6e9ef #4c4f69 #8839ef #ffffff #ccd0da #e6e9ef'),
    dark: palette('#1e1e2e #272739 #cdd6f4 #cba6f7 #181825 #313244 #181825'),
  },
  {
    id: 'github',
    label: 'GitHub',
    light: palette('#f6f8fa #ffffff #1f2328 #0969da #ffffff #d1d9e0 #f6f8fa', '#ffffff'),
    dark: palette('#0d1117 #151b23 #f0f6fc #4493f8 #0d1117 #3d444d #010409'),
  },
  {
    id: 'one',
    label: 'One',
    light: palette('#fafafa #ffffff #383a42 #4078f2 #ffffff #dbdbdc #eaeaeb'),
    dark: palette('#282c34 #2c313a #c8ccd4 #61afef #21252b #3e4451 #21252b'),
  },
  {
    id: 'dracula',
    label: 'Dracula',
    light: palette('#fffbeb #ffffff #1f1f1f #644ac9 #ffffff #dedccf #f5f1e0'),
    dark: palette('#282a36 #343746 #f8f8f2 #bd93f9 #282a36 #44475a #21222c'),
  },
  {
    id: 'nord',
    label: 'Nord',
    light: palette('#eceff4 #f8f9fb #2e3440 #5e81ac #ffffff #d8dee9 #e5e9f0'),
    dark: palette('#2e3440 #3b4252 #eff2f6 #88c0d0 #2e3440 #434c5e #2b303b'),
  },
  {
    id: 'tokyo-night',
    label: 'Tokyo Night',
    light: palette('#e6e7ed #f0f1f5 #343b58 #2959aa #ffffff #c4c8da #d6d8df'),
    dark: palette('#1a1b26 #1f2335 #c0caf5 #7aa2f7 #16161e #292e42 #16161e'),
  },
  {
    id: 'gruvbox',
    label: 'Gruvbox',
    light: palette('#fbf1c7 #f9f5d7 #3c3836 #076678 #fbf1c7 #d5c4a1 #ebdbb2'),
    dark: palette('#282828 #32302f #ebdbb2 #83a598 #1d2021 #504945 #1d2021'),
  },
  {
    id: 'solarized',
    label: 'Solarized',
    light: palette('#fdf6e3 #fffbf0 #073642 #268bd2 #ffffff #ddd6c1 #eee8d5'),
    dark: palette('#002b36 #073642 #eee8d5 #268bd2 #00212b #17444f #00212b'),
  },
  {
    id: 'rose-pine',
    label: 'Rosé Pine',
    light: palette('#faf4ed #fffaf3 #575279 #286983 #ffffff #dfdad9 #f2e9e1'),
    dark: palette('#191724 #1f1d2e #e0def4 #c4a7e7 #191724 #403d52 #16141f'),
  },
  {
    id: 'everforest',
    label: 'Everforest',
    light: palette('#fdf6e3 #fffbef #4f5b58 #35a77c #1e2326 #e0dcc7 #f4f0d9'),
    dark: palette('#2d353b #343f44 #d3c6aa #a7c080 #232a2e #475258 #232a2e'),
  },
  {
    id: 'monokai',
    label: 'Monokai',
    light: palette('#faf4f2 #ffffff #29242a #e14775 #ffffff #d3cdcc #ede7e5'),
    dark: palette('#272822 #2f3029 #f8f8f2 #a6e22e #272822 #49483e #1e1f1c'),
  },
]
