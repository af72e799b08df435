import { createHash, randomBytes } from "node:crypto";
import { link, mkdir, rename, rm } from "node:fs/promises";
import net from "node:net";
import os from "node:os";
import path from "node:path";

export interface OtherStart {
  args: string[];
  folder: string;
}

/**
 * The right to be the one running instance for a folder, and the way by which later starts hand over their arguments:
 * a socket, which the system closes with its process, however that ends.
 */
export class InstanceLock {
  private server: net.Server | undefined;
  private address: string;

  constructor(
    private folder: string,
    /** Answers false when this instance is about to end: the other one then waits for that and takes its place. */
    private take: (start: OtherStart) => boolean,
  ) {
    this.address = socketAddress(folder);
  }

  /** Answers false when another instance runs; it has then taken this start's arguments. */
  async acquire(start: OtherStart): Promise<boolean> {
    if (this.server) return true;
    await mkdir(path.dirname(this.address), { recursive: true, mode: 0o700 }).catch(() => {});
    for (let attempt = 0; attempt < 20; attempt++) {
      if (await handOver(this.address, start)) return false;
      if (await this.listen()) return true;
    }
    throw new Error(`Cannot tell whether another instance runs for ${this.folder}`);
  }

  async release() {
    const server = this.server;
    this.server = undefined;
    if (!server) return;
    // Starts that were not answered see their connection end with this process, and go on then.
    server.close();
    if (!isPipe) await rm(this.address, { force: true });
  }

  /** Answers false when somebody else was quicker. */
  private async listen(): Promise<boolean> {
    const own = isPipe ? this.address : `${this.address}.${randomBytes(4).toString("hex")}`;
    const server = net.createServer((socket) => this.receive(socket));
    const isListening = await new Promise<boolean>((resolve) => {
      server.once("error", () => resolve(false));
      server.listen(own, () => resolve(true));
    });
    if (!isListening) return false;
    if (!isPipe && !(await takeName(own, this.address))) {
      server.close();
      return false;
    }
    server.unref();
    this.server = server;
    return true;
  }

  private receive(socket: net.Socket) {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("error", () => {});
    socket.on("data", (part: string) => {
      text += part;
      if (!text.endsWith("\n")) return;
      if (this.take(JSON.parse(text))) socket.end("taken\n");
    });
  }
}

const isPipe = process.platform === "win32";

/** A socket's path has room for about 100 bytes, which a deep folder exceeds. */
function socketAddress(folder: string) {
  const hash = createHash("sha256").update(path.resolve(folder)).digest("hex").slice(0, 16);
  if (isPipe) return `\\\\.\\pipe\\kessaro-${hash}`;
  const near = path.join(folder, "instance");
  const user = process.getuid?.();
  return Buffer.byteLength(near) < 85 ? near : path.join(os.tmpdir(), `kessaro-${user}`, hash);
}

/** Answers false when nobody listens. */
function handOver(address: string, start: OtherStart): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const socket = net.connect(address);
    let answer = "";
    socket.setTimeout(10_000, () => {
      reject(new Error("Another instance runs, but does not answer"));
      socket.destroy();
    });
    socket.setEncoding("utf8");
    socket.on("connect", () => socket.write(`${JSON.stringify(start)}\n`));
    socket.on("data", (part: string) => {
      answer += part;
    });
    socket.on("error", () => resolve(false));
    socket.on("close", () => resolve(answer === "taken\n"));
  });
}

/** Gives a listening socket its public name, if that is free or belonged to a process that has ended. */
async function takeName(own: string, name: string): Promise<boolean> {
  const isTaken = await link(own, name).then(
    () => true,
    () => false,
  );
  if (isTaken) {
    await rm(own, { force: true });
    return true;
  }
  if (await isAlive(name)) return false;
  // Moved aside, nobody else can remove it too; and if a living one has come in between, it gets its name back.
  const aside = `${own}.old`;
  const isAside = await rename(name, aside).then(
    () => true,
    () => false,
  );
  // Another start may have taken the name meanwhile.
  if (isAside && (await isAlive(aside))) await link(aside, name).catch(() => {});
  await rm(aside, { force: true });
  return false;
}

function isAlive(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = net.connect(address);
    socket.on("connect", () => socket.end(() => resolve(true)));
    socket.on("error", () => resolve(false));
  });
}
