/**
 * The settings that staff may set for a user. None of them may hold an address or a script: whoever got hold of a staff account
 * could reach into users' computers with it.
 */
export const adminSettableUserDataKeys: readonly string[] = [
  "mcatModerator",
  "communityPlatform.isModerator",
  "mcatExamDate",
];
