/*
 * Reserves key combinations with the X server, so that their callbacks run whichever program has
 * the focus. Registering finds the key on the current keyboard map, sends one grab for each state
 * of the lock keys and keeps the grab only if the server refused none of them. Key presses come
 * back as events on the same connection and are compared with the kept grabs. That connection is
 * opened at the first registration and shared by later ones; outside Linux, or with
 * WAYLAND_DISPLAY set, registering answers false without it.
 */
import { type Accelerator, parseAccelerator } from "./accelerator.ts";
import type { ShellShortcuts } from "./shell.ts";
import { X11Connection } from "./x11_connection.ts";

interface Grab {
  keycode: number;
  modifiers: number;
  pressed: () => void;
}

/**
 * Bits of the X11 modifier mask, to be joined with `|`: Control and Shift together are 4 | 1 = 5.
 */
const SHIFT = 1;
const CAPS_LOCK = 2;
const CONTROL = 4;
const ALT = 8;
const NUM_LOCK = 16;
const META = 64;
/** A grab holds for exactly one state of all modifiers, and locks are modifiers too. */
const lockStates = [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK];

/** System-wide shortcuts by key grabs of the X window system. Wayland has nothing like it: there every one is declined. */
export class Shortcuts implements ShellShortcuts {
  private grabsByAccelerator = new Map<string, Grab>();
  private connection: Promise<X11Connection | undefined> | undefined;

  async register(accelerator: string, pressed: () => void): Promise<boolean> {
    const wanted = parseAccelerator(accelerator);
    if (process.platform !== "linux" || process.env.WAYLAND_DISPLAY) return false;
    // The promise is kept, not its result, so calls that overlap while it opens share one
    // connection. An outcome of undefined is kept too: later calls then answer false without
    // another try.
    this.connection ??= this.connect();
    const connection = await this.connection;
    const keycode = connection && (await findKeycode(connection, wanted));
    if (!keycode) return false;
    this.unregister(accelerator);
    const grab = { keycode, modifiers: modifiersOf(wanted), pressed };
    // Control alone goes out four times, with the masks 4, 6, 20 and 22.
    const requests = lockStates.map((locks) => connection.send(grabKey(connection.root, grab, locks)));
    if (!(await connection.settled(requests))) {
      // The server may have refused one lock state and granted the others, so all four are given
      // back.
      release(connection, grab);
      return false;
    }
    this.grabsByAccelerator.set(accelerator, grab);
    return true;
  }

  unregister(accelerator: string) {
    const grab = this.grabsByAccelerator.get(accelerator);
    this.grabsByAccelerator.delete(accelerator);
    if (grab) void this.connection?.then((connection) => connection && release(connection, grab));
  }

  unregisterAll() {
    for (const accelerator of [...this.grabsByAccelerator.keys()]) this.unregister(accelerator);
  }

  private async connect() {
    const connection = await X11Connection.open();
    connection?.on("event", (event) => {
      const KEY_PRESS = 2;
      // The top bit marks an event that another client sent: 0x82 counts as a key press as well.
      if ((event[0] & 0x7f) !== KEY_PRESS) return;
      // Lock and mouse button bits are dropped here, since the kept grab has none: a state of 22
      // becomes 4, which is Control.
      const modifiers = event.readUInt16LE(28) & (SHIFT | CONTROL | ALT | META);
      for (const grab of this.grabsByAccelerator.values()) {
        if (grab.keycode === event[1] && grab.modifiers === modifiers) grab.pressed();
      }
    });
    return connection;
  }
}

function modifiersOf({ shift, control, alt, meta }: Accelerator) {
  return (shift ? SHIFT : 0) | (control ? CONTROL : 0) | (alt ? ALT : 0) | (meta ? META : 0);
}

function grabKey(root: number, { keycode, modifiers }: Grab, locks: number) {
  // The third byte is the request's length in units of four bytes, here 16 bytes. The two ones
  // after the keycode leave pointer and keyboard running while the grab is active.
  const request = Buffer.from([33, 0, 4, 0, 0, 0, 0, 0, 0, 0, keycode, 1, 1, 0, 0, 0]);
  request.writeUInt32LE(root, 4);
  request.writeUInt16LE(modifiers | locks, 8);
  return request;
}

function release(connection: X11Connection, { keycode, modifiers }: Grab) {
  for (const locks of lockStates) {
    const request = Buffer.from([34, keycode, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0]);
    request.writeUInt32LE(connection.root, 4);
    request.writeUInt16LE(modifiers | locks, 8);
    connection.send(request);
  }
}

/** The key that types the accelerator's character without Shift, on the keyboard that is in use. */
async function findKeycode(connection: X11Connection, { key }: Accelerator): Promise<number | undefined> {
  // A Latin-1 character is its own key symbol, such as 97 for `a`; other keys go by name.
  const symbol = key.length === 1 ? key.charCodeAt(0) : namedSymbols[key];
  const { firstKeycode, lastKeycode } = connection;
  const count = lastKeycode - firstKeycode + 1;
  const mapping = await connection.ask(Buffer.from([101, 0, 2, 0, firstKeycode, count, 0, 0]));
  if (!mapping || symbol === undefined) return undefined;
  const symbolsPerKey = mapping[1];
  for (let index = 0; index < count; index++) {
    // The symbols follow a head of 32 bytes, four bytes each. With 7 symbols per key, the third
    // key starts at 32 + 2 * 7 * 4 = 88; only its first symbol, the one without Shift, is
    // compared.
    if (mapping.readUInt32LE(32 + index * symbolsPerKey * 4) === symbol) return firstKeycode + index;
  }
}

const namedSymbols: Record<string, number | undefined> = {
  backspace: 0xff08,
  tab: 0xff09,
  enter: 0xff0d,
  escape: 0xff1b,
  home: 0xff50,
  arrowleft: 0xff51,
  arrowup: 0xff52,
  arrowright: 0xff53,
  arrowdown: 0xff54,
  pageup: 0xff55,
  pagedown: 0xff56,
  end: 0xff57,
  insert: 0xff63,
  delete: 0xffff,
  ...Object.fromEntries(Array.from({ length: 24 }, (_, index) => [`f${index + 1}`, 0xffbe + index])),
};
