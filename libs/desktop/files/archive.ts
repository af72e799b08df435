import { once } from "node:events";
import { createWriteStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import { ZipFile } from "yazl";
import type { ArchiveMember } from "#libs/shared/ipc_channels.ts";
import { writeFileAtomically } from "./atomic_write.ts";

/** Pictures, sounds and films are compressed already. */
const compressed = /\.(png|jpe?g|gif|webp|avif|mp3|m4a|aac|ogg|oga|opus|weba|flac|mp4|webm|zip|pdf)$/i;

export function writeArchive(file: string, members: readonly ArchiveMember[]): Promise<void> {
  return writeFileAtomically(file, async (temporary) => {
    const archive = new ZipFile();
    const output = createWriteStream(temporary);
    // Opened later than a member fails, the file would be made again after it was taken away.
    await once(output, "open");
    const written = pipeline(archive.outputStream, output);
    // A member that cannot be read ends the archive, not the program.
    const failed = new Promise<never>((_, reject) => archive.on("error", reject));
    for (const member of members) {
      const options = {
        compress: !compressed.test(member.name),
        ...(member.changedAt && { mtime: new Date(member.changedAt) }),
      };
      if ("path" in member) archive.addFile(member.path, member.name, options);
      else archive.addBuffer(Buffer.from(member.text), member.name, options);
    }
    archive.end();
    // A failed archive never ends its stream, and the file would keep its place on the disk.
    await Promise.race([written, failed]).finally(() => output.destroy());
  });
}
