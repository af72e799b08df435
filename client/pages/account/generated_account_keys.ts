/* What the link to a generated account has asked for, until the window has begun anew with that account. */

/** Holds an account that begins with its notes. */
export const RANDOM_ACCOUNT_SKIP_ONBOARDING_USER_ID = "randomAccountSkipOnboardingUserId";
/** Holds an account whose screen somebody would like to see. */
export const RANDOM_ACCOUNT_RECORDER_USER_ID = "randomAccountRecorderUserId";
