/*
 * Opens a zipped package and hands out the bytes of its collection and media files. `open` comes
 * first: it lists the members, refuses versions that are too new, finds out which form the package
 * has and reads the table of media names. After that `readCollection` and `readMedia` unpack a
 * single member per call, both by way of `readMember`, and `close` releases the reader at the end.
 */
import { BlobReader, type FileEntry, Uint8ArrayWriter, ZipReader } from "@zip.js/zip.js/lib/zip-core-native.js";
import { Decompress } from "fzstd";
import { translate } from "#client/runtime/translate.ts";
import { joinedBytes } from "#client/runtime/values/joined_bytes.ts";
import { ProtobufMessage } from "./protobuf.ts";
import { AnkiImportError } from "./records.ts";

/** Newest first: the others hold a single note then, which asks for a newer version. */
const COLLECTIONS = ["collection.anki21b", "collection.anki21", "collection.anki2"] as const;
const NEWEST_VERSION = 3;

/** The archive around a collection. Its members are read when they are asked for, so that it may have any size. */
export class PackageArchive {
  private constructor(
    private readonly reader: ZipReader<unknown>,
    private readonly members: Map<string, FileEntry>,
    private readonly mediaMembers: Map<string, string>,
    /** Everything in it is compressed once more. */
    readonly isNewForm: boolean,
  ) {}

  static async open(file: Blob): Promise<PackageArchive> {
    // The checksum of a member is compared when it is read, so damage shows as an error there and
    // not as wrong content.
    const reader = new ZipReader(new BlobReader(file), { useWebWorkers: false, checkSignature: true });
    const entries = await reader.getEntries().catch(() => {
      throw new AnkiImportError(translate("This file cannot be read. It may be damaged, or not an Anki package."));
    });
    const members = new Map(entries.flatMap((entry) => (entry.directory ? [] : [[entry.filename, entry] as const])));
    // Read before anything that depends on the form of the package, and without the second
    // decompression. A package without this member counts as version 1.
    const version = await readVersion(members.get("meta"));
    if (version > NEWEST_VERSION) {
      throw new AnkiImportError(
        translate("This package is of a newer form. Export it again with “Support older Anki versions” ticked."),
      );
    }
    // The presence of the newest collection decides for the media table and the media files too,
    // not just for the collection.
    const isNewForm = members.has(COLLECTIONS[0]);
    const media = await readMember(members.get("media"), isNewForm);
    return new PackageArchive(reader, members, readMediaMap(media, isNewForm), isNewForm);
  }

  async readCollection(): Promise<Uint8Array<ArrayBuffer>> {
    const name = COLLECTIONS.find((collection) => this.members.has(collection));
    if (!name) throw new AnkiImportError(translate("This package holds no cards."));
    // The name was just found among the members, so there are bytes to return.
    return (await readMember(this.members.get(name), this.isNewForm))!;
  }

  /** Nothing when the package was exported without it. */
  readMedia(name: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
    // Two steps: the file's name leads to the member's name, and that to the entry. A miss in
    // either gives undefined.
    const member = this.mediaMembers.get(normalizeMediaName(name));
    return readMember(member === undefined ? undefined : this.members.get(member), this.isNewForm);
  }

  close(): Promise<void> {
    return this.reader.close();
  }
}

/** Computers write letters with accents in two ways. */
const normalizeMediaName = (name: string): string => name.normalize("NFC");

async function readVersion(meta: FileEntry | undefined): Promise<number> {
  const bytes = await readMember(meta, false);
  return bytes ? new ProtobufMessage(bytes).number(1) : 1;
}

function readMediaMap(media: Uint8Array | undefined, isNewForm: boolean): Map<string, string> {
  if (!media) return new Map();
  if (!isNewForm) {
    // The older table runs from member to name and is turned round: {"0": "a.png"} becomes "a.png"
    // → "0". An empty table is read as an empty object.
    const names = Object.entries<string>(JSON.parse(new TextDecoder().decode(media) || "{}"));
    return new Map(names.map(([member, name]) => [normalizeMediaName(name), member]));
  }
  const entries = new ProtobufMessage(media).messages(1);
  // The newer table holds no member names: the place in the list is the name, so the third entry
  // belongs to member "2". Leaving entries out before this step would shift all later ones.
  return new Map(entries.map((entry, index) => [normalizeMediaName(entry.text(1)), String(index)]));
}

async function readMember(entry: FileEntry | undefined, isCompressed: boolean) {
  const bytes = await entry?.getData(new Uint8ArrayWriter());
  return bytes && isCompressed ? decompress(bytes) : (bytes as Uint8Array<ArrayBuffer> | undefined);
}

/** Such streams don't say how long their content is. */
function decompress(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const chunks: Uint8Array[] = [];
  // Each chunk is copied, so the list doesn't depend on what becomes of the decompressor's buffer.
  // All input goes in as one last piece, so the chunks are complete when they are joined.
  new Decompress((chunk) => void chunks.push(chunk.slice())).push(bytes, true);
  return joinedBytes(...chunks);
}
