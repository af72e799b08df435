import { addressForNewFile, pathOfFile, writeFilePart, writeInParts } from "#client/model/files/stored_files.ts";
import { ipcRemoveFile, ipcShowSaveDialog, ipcWriteArchive } from "#client/runtime/window/desktop_host.ts";
import type { ArchiveMember } from "#libs/shared/ipc_channels.ts";

const PART_LENGTH = 8_000_000;

/**
 * An archive that the user saves. Its members are texts of any length, written as they come, and files of the knowledge
 * base. Nothing of it is at its place before all of it is written.
 */
export class ArchiveFile {
  private readonly members = new Map<string, ArchiveMember>();
  private readonly temporary: string[] = [];

  constructor(
    private readonly target: string,
    private readonly knowledgeBaseId: string,
  ) {}

  /** Nothing when the user changed their mind. */
  static async ask(fileName: string, knowledgeBaseId: string): Promise<ArchiveFile | undefined> {
    const { filePath } = await ipcShowSaveDialog({ title: "Export", defaultPath: fileName });
    return filePath ? new ArchiveFile(filePath, knowledgeBaseId) : undefined;
  }

  /** Where people find it. */
  get folder(): string {
    return this.target.split(/[\\/]/).at(-2) || this.target;
  }

  addText(name: string, text: string, changedAt?: number): void {
    this.members.set(name, { name, text, changedAt });
  }

  /** `address`: as notes name the file. */
  addFile(name: string, address: string): void {
    this.members.set(name, { name, path: pathOfFile(address, this.knowledgeBaseId) });
  }

  has(name: string): boolean {
    return this.members.has(name);
  }

  async addLongText(name: string, pieces: AsyncIterable<string>): Promise<void> {
    const address = addressForNewFile("part", this.knowledgeBaseId);
    this.temporary.push(pathOfFile(address, this.knowledgeBaseId));
    const encoder = new TextEncoder();
    let offset = 0;
    let waiting: string[] = [];
    let length = 0;
    const write = async () => {
      offset = await writeFilePart(address, offset, encoder.encode(waiting.join("")), this.knowledgeBaseId);
      waiting = [];
      length = 0;
    };
    for await (const piece of pieces) {
      waiting.push(piece);
      length += piece.length;
      if (length > PART_LENGTH) await write();
    }
    await write();
    this.addFile(name, address);
  }

  async addBytes(name: string, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    this.addFile(name, await this.keepFile(new Blob([bytes]), "part"));
  }

  /** Until the archive is written, a file can have an address as those in notes have. */
  async keepFile(file: Blob, extension: string): Promise<string> {
    const address = addressForNewFile(extension, this.knowledgeBaseId);
    const path = pathOfFile(address, this.knowledgeBaseId);
    this.temporary.push(path);
    await writeInParts(path, file);
    return address;
  }

  async save(): Promise<void> {
    await ipcWriteArchive(this.target, [...this.members.values()]);
  }

  /** However the export ended. */
  async dispose(): Promise<void> {
    await Promise.allSettled(this.temporary.map((file) => ipcRemoveFile(file)));
  }
}
