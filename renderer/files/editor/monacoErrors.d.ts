/**
 * Types the one internal Monaco object whose handler `setUpMonaco` replaces.
 */
declare module 'monaco-editor/base/common/errors' {
  export const errorHandler: { unexpectedErrorHandler: (error: unknown) => void }
}
