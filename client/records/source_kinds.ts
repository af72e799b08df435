import { BuiltInPowerupCode } from "./builtin_powerups.ts";

const { AudioRecording, Link, SavedSharedArticleStudy, SavedSharedLearningOutline, UploadedFile, Video } =
  BuiltInPowerupCode;

/**
 * What one can read, watch or hear in place of lines. `powerup`: what the notes have that stand for one. `name`: an English text for
 * `translate`. What else a feature knows of each kind stands there, in a `Record` of all kinds (`ofSourceKind`).
 */
export const sourceKinds = {
  pdf: { powerup: UploadedFile, name: "PDF" },
  video: { powerup: Video, name: "Video" },
  link: { powerup: Link, name: "Link" },
  recording: { powerup: AudioRecording, name: "Audio" },
  sharedArticle: { powerup: SavedSharedArticleStudy, name: "Study Deck" },
  sharedOutline: { powerup: SavedSharedLearningOutline, name: "Study Deck" },
} as const;
export type SourceKind = keyof typeof sourceKinds;
