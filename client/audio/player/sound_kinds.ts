/** Files that the browser plays. */
export const SOUND_FILE_ENDINGS = [".mp3", ".m4a", ".wav", ".webm", ".ogg", ".oga", ".opus", ".flac", ".aac"] as const;
