/**
 * The addresses of online services, which may be set when the app is built. If one is missing, the app hides
 * the links to it, and sends no requests there.
 */
export function serviceUrls() {
  const env = import.meta.env as Record<string, string | undefined>
  return {
    changelog: env.VITE_CHANGELOG_URL,
    newsFeed: env.VITE_NEWS_FEED_URL,
    feedback: env.VITE_FEEDBACK_URL,
    /** Receives the files that users attach to their feedback. */
    feedbackStorage: env.VITE_FEEDBACK_STORAGE_URL,
    /** The address of an issue is this one, a slash and the issue's number. */
    issues: env.VITE_ISSUES_URL,
    telemetryDocument: env.VITE_TELEMETRY_DOCUMENT_URL,
    website: env.VITE_WEBSITE_URL,
    /** The changelog for readers. `changelog` is the document that the app reads. */
    changelogPage: env.VITE_CHANGELOG_PAGE_URL,
    repository: env.VITE_REPOSITORY_URL,
    productProfile: env.VITE_PRODUCT_PROFILE_URL,
    authorProfile: env.VITE_AUTHOR_PROFILE_URL,
    privacyPolicy: env.VITE_PRIVACY_POLICY_URL,
    support: env.VITE_SUPPORT_URL,
  }
}
