import { service } from "#libs/shared/service.ts";

interface AskedSound {
  /** The note that gets a recording when it ends, also after the question has closed. */
  lineId: string;
  knowledgeBaseId: string;
  /** With the address of any other sound. */
  onSound(url: string): Promise<unknown>;
}

/** Asks for a sound: from a file, a microphone or the web. */
export const soundQuestion = service<{ ask(sound: AskedSound): Promise<void> }>("soundQuestion");
