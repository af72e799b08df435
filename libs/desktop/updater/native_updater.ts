import { createHash } from "node:crypto";
import { rename } from "node:fs/promises";
import path from "node:path";
import { SimpleFlag } from "#libs/shared/simple_flag.ts";
import { writeFileAtomically } from "../files/atomic_write.ts";
import { saveResponse } from "../files/remote_file.ts";

export type ReleaseChannel = "latest" | "beta" | "alpha";

/** What a release feed says in `<channel>-<system>.json`. */
interface Release {
  version: string;
  /** Relative to the feed. */
  file: string;
  /** Of the file, in Base64. */
  sha512: string;
}

export interface NativeUpdaterOptions {
  /** Address of the release feed with "/" at the end; empty: there is none. */
  feedUrl: string;
  currentVersion: string;
  /** The program file that an update replaces. None when a package manager, or nobody, looks after this installation. */
  programFile?: string;
}

/** Updates the application itself. What it has downloaded is installed only when the user asks for it. */
export class NativeUpdater {
  channel: ReleaseChannel = "latest";
  private readonly lock = new SimpleFlag("nativeUpdateLock");
  private downloaded?: { file: string; version: string };

  constructor(private readonly options: NativeUpdaterOptions) {}

  /** Whether new versions can come to this installation at all. */
  get isOffered(): boolean {
    return Boolean(this.options.feedUrl && this.options.programFile);
  }

  /** Downloads what the channel offers; answers whether there is something to install. It may also be an older version. */
  async download(): Promise<boolean> {
    // One that has to wait must not look into a channel that was chosen meanwhile.
    const { channel } = this;
    return this.lock.withLock(async () => {
      const { feedUrl, currentVersion, programFile } = this.options;
      if (!this.isOffered) throw new Error("This installation cannot update itself");
      const release: Release = await (await request(`${feedUrl}${channel}-${process.platform}.json`)).json();
      if (release.version === currentVersion) return false;
      if (release.version === this.downloaded?.version) return true;
      const file = path.join(path.dirname(programFile!), `.${path.basename(programFile!)}.update`);
      const response = await request(new URL(release.file, feedUrl).href);
      await writeFileAtomically(file, (temporary) => saveProgram(response, release.sha512, temporary));
      this.downloaded = { file, version: release.version };
      return true;
    });
  }

  /** Puts the downloaded program in place of the running one. The next start runs it. */
  async install(): Promise<void> {
    if (!this.downloaded) throw new Error("No update has been downloaded");
    await rename(this.downloaded.file, this.options.programFile!);
    this.downloaded = undefined;
  }
}

async function saveProgram(response: Response, sha512: string, file: string): Promise<void> {
  const checksum = createHash("sha512");
  const size = Number(response.headers.get("content-length"));
  let [received, toldTenths] = [0, 0];
  async function* watch(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      checksum.update(chunk);
      received += chunk.length;
      const tenths = size ? Math.floor((10 * received) / size) : 0;
      if (tenths > toldTenths) console.log(`Downloaded ${10 * tenths}% of the update`);
      toldTenths = tenths;
      yield chunk;
    }
  }
  await saveResponse(response, file, { mode: 0o755, watch });
  if (checksum.digest("base64") !== sha512) throw new Error("The downloaded update is damaged");
}

async function request(url: string): Promise<Response> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`The release feed answered ${response.status}`);
  return response;
}
