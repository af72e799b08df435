import { service } from "#libs/shared/service.ts";

interface AskedSound {
  /** Asked as soon as somebody wants to record: the note that gets the recording when it ends, also after the question has closed. */
  lineToRecordIn(): Promise<string | undefined>;
  knowledgeBaseId: string;
  /** With the address of any other sound. */
  onSound(url: string): Promise<unknown>;
}

/** Asks for a sound: from a file, a microphone or the web. */
// Filled in client/import_export/provide_import_export.ts
export const soundQuestion = service<{ ask(sound: AskedSound): Promise<void> }>("soundQuestion");
