import { extensionOf, typeOfExtension } from "#client/model/files/file_types.ts";
import { someAtOnce } from "#client/runtime/waiting/some_at_once.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import { type KeptFile, keepFile, pictureInAddress, removeFilesOfFailedImport } from "../writing/kept_files.ts";

const AT_ONCE = 4;

/** Brings the pictures and sounds of a package into the files of the knowledge base: each once, and before its note. */
export class AnkiMedia {
  private readonly kept = new Map<string, KeptFile | undefined>();

  constructor(
    private readonly knowledgeBaseId: string,
    private readonly read: (name: string) => Promise<Uint8Array<ArrayBuffer> | undefined>,
  ) {}

  async save(names: Iterable<string>): Promise<void> {
    const missing = [...new Set(names)].filter((name) => !this.kept.has(name));
    await someAtOnce(AT_ONCE, missing, async (name) => this.kept.set(name, await this.saveOne(name)));
  }

  /** Nothing for a file that the package doesn't have. */
  fileOf(name: string): KeptFile | undefined {
    return this.kept.get(name);
  }

  /** Of a file that becomes none here. Nothing when the package doesn't have it. */
  async textOf(name: string): Promise<string | undefined> {
    const content = await this.contentOf(name);
    if (!content) this.kept.set(name, undefined);
    return content && new TextDecoder().decode(content);
  }

  get missingNames(): string[] {
    return [...this.kept].filter(([, file]) => file === undefined).map(([name]) => name);
  }

  async removeAll(reason: unknown): Promise<void> {
    const addresses = [...this.kept.values()].flatMap((file) => file?.url ?? []);
    await removeFilesOfFailedImport(reason, addresses, this.knowledgeBaseId);
  }

  /** Editors write the names of pictures as addresses, with signs such as "%20". */
  private async contentOf(name: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
    return (await this.read(name)) ?? (await this.read(decodeUri(name)));
  }

  private async saveOne(name: string): Promise<KeptFile | undefined> {
    const embedded = pictureInAddress(name);
    if (embedded) return keepFile(embedded, extensionOf(embedded.type)!, this.knowledgeBaseId);
    const content = await this.contentOf(name);
    if (!content) return undefined;
    const extension = /\.([^.]+)$/.exec(name)?.[1] ?? "";
    const type = typeOfExtension(extension);
    return keepFile(new Blob([content], { type }), extensionOf(type) ?? extension, this.knowledgeBaseId);
  }
}
