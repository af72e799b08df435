/*
 * Speaks the X11 wire protocol over a socket. `open` connects, sends a greeting with the cookie
 * from the user's authority file, and takes the root window and the range of keycodes from the
 * server's answer. After that, incoming bytes are cut into messages: replies go to whoever asked,
 * errors are noted by sequence number, and events are emitted. The sequence numbers are counted
 * here in step with the server, so each request has to go through `send`.
 */
import { EventEmitter } from "node:events";
import { readFile } from "node:fs/promises";
import net from "node:net";
import os from "node:os";
import path from "node:path";

type X11Events = {
  /** A record of 32 bytes; its first one tells what happened. */
  event: [Buffer];
};

/** The few things of the X window system's protocol that key grabs need. Little-endian throughout. */
export class X11Connection extends EventEmitter<X11Events> {
  root = 0;
  firstKeycode = 0;
  lastKeycode = 0;
  private received: Buffer = Buffer.alloc(0);
  private sequence = 0;
  private refused = new Set<number>();
  private replies = new Map<number, (reply: Buffer | undefined) => void>();

  private constructor(private socket: net.Socket) {
    super();
  }

  /** Answers none where there is no such display. */
  static async open(display = process.env.DISPLAY ?? ""): Promise<X11Connection | undefined> {
    // `:0.1` gives an empty host and number 0, thus the local socket X0; `box:10.0` gives TCP port
    // 6010 on `box`. The screen after the dot is ignored.
    const [, host, number] = /^(.*):(\d+)(?:\.\d+)?$/.exec(display) ?? [];
    if (number === undefined) return undefined;
    const isLocal = host === "" || host === "unix";
    const socket = isLocal ? net.connect(`/tmp/.X11-unix/X${number}`) : net.connect(6000 + Number(number), host);
    const connection = new X11Connection(socket);
    // Whichever comes first settles this: the server's answer, an error or the end of the socket.
    // Later calls of `resolve` have no effect.
    const setup = new Promise<Buffer | undefined>((resolve) => {
      socket.once("error", () => resolve(undefined));
      socket.once("close", () => resolve(undefined));
      connection.readSetup(resolve);
    });
    // An "error" event without a listener would be thrown, and the one above listens only once.
    socket.on("error", () => {});
    socket.write(greeting(await findCookie(number)));
    const facts = await setup;
    // A first byte of 1 means that the server has accepted the client.
    if (facts?.[0] !== 1) {
      socket.destroy();
      return undefined;
    }
    connection.begin(facts);
    return connection;
  }

  /** Sends a request without a reply. Whether the server took it is known after `settled`. */
  send(request: Buffer): number {
    this.socket.write(request);
    // Messages carry only the low 16 bits of the request's number, so 65535 is followed by 0.
    this.sequence = (this.sequence + 1) & 0xffff;
    return this.sequence;
  }

  ask(request: Buffer): Promise<Buffer | undefined> {
    // `send` returns the number at once, so the waiter is entered before any reply can be read.
    return new Promise((resolve) => this.replies.set(this.send(request), resolve));
  }

  /** Answers whether the server took all of these requests. */
  async settled(sequences: number[]): Promise<boolean> {
    // Requests are handled in order: the reply to any later one means that the refusals are here.
    await this.ask(Buffer.from([43, 0, 1, 0]));
    return !sequences.some((sequence) => this.refused.delete(sequence));
  }

  private readSetup(done: (setup: Buffer) => void) {
    const read = (part: Buffer) => {
      this.received = Buffer.concat([this.received, part]);
      // The answer may come in several parts. Its head of 8 bytes tells the length of the rest in
      // units of four bytes.
      if (this.received.length < 8 || this.received.length < 8 + this.received.readUInt16LE(6) * 4) return;
      this.socket.off("data", read);
      done(this.received);
    };
    this.socket.on("data", read);
  }

  private begin(setup: Buffer) {
    const vendorLength = setup.readUInt16LE(24);
    const formats = setup[29];
    this.firstKeycode = setup[34];
    this.lastKeycode = setup[35];
    // The first screen starts with its root window, after 40 fixed bytes, the vendor's name padded
    // to four, and 8 bytes for each format. A name of 20 bytes and 7 formats put it at 40 + 20 +
    // 56 = 116.
    this.root = setup.readUInt32LE(40 + Math.ceil(vendorLength / 4) * 4 + formats * 8);
    this.received = Buffer.alloc(0);
    this.socket.on("data", (part) => this.read(part));
    this.socket.on("close", () => {
      // Whoever still waits for a reply gets undefined instead of waiting forever.
      for (const reply of this.replies.values()) reply(undefined);
    });
  }

  private read(part: Buffer) {
    this.received = Buffer.concat([this.received, part]);
    while (this.received.length >= 32) {
      const kind = this.received[0];
      const length = kind === 1 ? 32 + this.received.readUInt32LE(4) * 4 : 32;
      // An incomplete message stays in `received` until the next part arrives.
      if (this.received.length < length) return;
      const message = this.received.subarray(0, length);
      this.received = this.received.subarray(length);
      const sequence = message.readUInt16LE(2);
      if (kind > 1) this.emit("event", message);
      else {
        if (kind === 0) this.refused.add(sequence);
        // A refused `ask` resolves to undefined; a refused `send` has no waiter and is found only
        // in `refused`.
        this.replies.get(sequence)?.(kind === 1 ? message : undefined);
        this.replies.delete(sequence);
      }
    }
  }
}

const cookieName = "MIT-MAGIC-COOKIE-1";

function greeting(cookie: Buffer): Buffer {
  const name = Buffer.from(cookie.length ? cookieName : "");
  const head = Buffer.alloc(12);
  // The letter announces little-endian numbers, which the rest of the class relies on.
  head.write("l");
  head.writeUInt16LE(11, 2);
  head.writeUInt16LE(name.length, 6);
  head.writeUInt16LE(cookie.length, 8);
  return Buffer.concat([head, padded(name), padded(cookie)]);
}

function padded(bytes: Buffer) {
  // Fills up to a multiple of four: 5 bytes get -5 & 3 = 3 more, 8 bytes get none.
  return Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)]);
}

/** The display's key from the user's authority file, a list of records of five fields. */
async function findCookie(display: string): Promise<Buffer> {
  const file = process.env.XAUTHORITY || path.join(os.homedir(), ".Xauthority");
  const records = await readFile(file).catch(() => Buffer.alloc(0));
  let offset = 0;
  // Reads a big-endian length and that many bytes, and moves `offset` past them. The calls must
  // therefore follow the order of the fields in the record.
  const field = () => {
    const length = records.readUInt16BE(offset);
    const start = offset + 2;
    offset = start + length;
    return records.subarray(start, offset);
  };
  while (offset < records.length) {
    const family = records.readUInt16BE(offset);
    offset += 2;
    const [host, number, name, data] = [field(), field(), field(), field()];
    // The family 0xffff stands for any host, and an empty number below for any display.
    const isHere = family === 0xffff || host.toString() === os.hostname();
    const isDisplay = number.length === 0 || number.toString() === display;
    if (isHere && isDisplay && name.toString() === cookieName) return data;
  }
  return Buffer.alloc(0);
}
