import { addressOfFile, isFileThere, removeStoredFile, writeFilePart } from "#client/model/files/stored_files.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { RecordedWebm, TABLE_BYTES, withRoom } from "./recorded_webm.ts";

/** Nobody else writes recorded sound. */
export interface SoundFile {
  /** Resolves when the disk has it. What the disk refuses waits in memory, in order, and is tried again until it takes it. */
  append(chunk: Uint8Array): Promise<void>;
  /** Makes it a whole file, with its length and a table for jumps. Also after a crash, and any number of times. */
  finish(): Promise<{ seconds: number }>;
  remove(): Promise<void>;
}

interface SoundFileOptions {
  /** As notes name it, from `addressForNewFile`. */
  url: string;
  knowledgeBaseId: string;
  /** With the failure when the disk refuses sound, with nothing when it takes it again. */
  onTrouble?(error: unknown): void;
}

const RETRY_MS = 1000;
/** A head with its room, and the beginning of a first sound. */
const LARGEST_WITHOUT_SOUND = 2 * TABLE_BYTES;

/** For a recording that begins now. */
export function createSoundFile(options: SoundFileOptions): SoundFile {
  return new StoredSoundFile(options, new RecordedWebm());
}

/** One that an earlier page has left. */
export function findSoundFile(options: SoundFileOptions): SoundFile {
  return new StoredSoundFile(options);
}

class StoredSoundFile implements SoundFile {
  /** What has come before the first sound. The file begins with its own head. */
  private beginning: Uint8Array | undefined = new Uint8Array();
  private length = 0;
  private writes: Promise<void> = Promise.resolve();
  private isInTrouble = false;
  private isRemoved = false;

  constructor(
    private readonly options: SoundFileOptions,
    private content?: RecordedWebm,
  ) {}

  append(chunk: Uint8Array): Promise<void> {
    const bytes = this.beginning ? this.begin(chunk) : chunk;
    if (bytes.length === 0) return this.writes;
    this.content?.push(bytes);
    const offset = this.length;
    this.length += bytes.length;
    this.writes = this.writes.then(() => this.write(offset, bytes));
    return this.writes;
  }

  async finish(): Promise<{ seconds: number }> {
    await this.writes;
    this.content ??= await this.read();
    for (const { offset, bytes } of this.content.completion()) {
      this.writes = this.write(offset, bytes);
      await this.writes;
    }
    return { seconds: this.isRemoved ? 0 : this.content.seconds };
  }

  async remove(): Promise<void> {
    this.isRemoved = true;
    await this.writes;
    this.tellTrouble(undefined);
    await removeStoredFile(this.options.url, this.options.knowledgeBaseId);
  }

  /** Nothing is written until the head is there whole: that takes less than a second. */
  private begin(chunk: Uint8Array): Uint8Array {
    const bytes = new Uint8Array([...this.beginning!, ...chunk]);
    const parts = withRoom(bytes);
    this.beginning = parts ? undefined : bytes;
    return parts ? new Uint8Array([...parts.head, ...parts.sound]) : new Uint8Array();
  }

  private async write(offset: number, bytes: Uint8Array): Promise<void> {
    while (!this.isRemoved) {
      try {
        await writeFilePart(this.options.url, offset, bytes, this.options.knowledgeBaseId);
        return this.tellTrouble(undefined);
      } catch (error) {
        this.tellTrouble(error);
        await sleep(RETRY_MS);
      }
    }
  }

  private tellTrouble(error: unknown): void {
    if (error === undefined && !this.isInTrouble) return;
    this.isInTrouble = error !== undefined;
    this.options.onTrouble?.(error);
  }

  private async read(): Promise<RecordedWebm> {
    const { url, knowledgeBaseId } = this.options;
    const content = new RecordedWebm();
    if (!(await isFileThere(url, knowledgeBaseId))) return content;
    const reader = (await openStoredSound(url, knowledgeBaseId)).body!.getReader();
    let length = 0;
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      content.push(part.value);
      length += part.value.length;
    }
    // What has no sound is removed. Somebody may still get it out of a damaged file.
    if (content.seconds === 0 && length > LARGEST_WITHOUT_SOUND) throw new Error(`The recording ${url} is damaged`);
    return content;
  }
}

/** Piece by piece: the message that brings a whole file would hold up the window for seconds after two hours of sound. */
export async function openStoredSound(url: string, knowledgeBaseId: string): Promise<Response> {
  // The shell serves the user's files only to who brings its cookie.
  const response = await fetch(addressOfFile(url, knowledgeBaseId), { cache: "no-store", credentials: "include" });
  if (!response.ok) throw new Error(`${url} cannot be read: ${response.status}`);
  return response;
}
