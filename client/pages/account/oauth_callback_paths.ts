/** Where the backend sends a browser back to after a sign-in with Google or Apple. */
export const oauthCallbackPaths: readonly string[] = [
  "/google_callback",
  "/apple_callback",
  "/google_callback_electron",
  "/apple_callback_electron",
];
