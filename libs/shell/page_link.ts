import type { WebSocket } from "ws";
import { fromServedAddress } from "#libs/shared/page_bridge.ts";
import type { Ipc } from "./ipc.ts";
import { decodeMessage, encodeMessage } from "./message_codec.ts";
import type { PageMessage, PageQuestion, PageSettings, ShellMessage } from "./page_script.ts";
import { messageOf, newToken, type PageDoor } from "./page_server.ts";
import type { Sender, ShellWindow, WindowEvents } from "./shell.ts";

export interface LinkedWindow extends ShellWindow {
  emit<K extends keyof WindowEvents>(event: K, ...args: WindowEvents[K]): boolean;
  /** Its page has lost touch. */
  lookAfterPage(): void;
  /** Asks those who listen to `will-navigate`. */
  mayLeaveFor(address: string): boolean;
}

/** The main process's end of the page bridge of one window, whatever document the window shows. */
export class PageLink implements PageDoor {
  readonly token = newToken();
  origin = "";
  private socket: WebSocket | undefined;
  private unsent: ShellMessage[] = [];
  private settings: PageSettings = { accelerators: [] };

  constructor(
    private window: LinkedWindow,
    private ipc: Ipc,
  ) {}

  /** While no document is connected, messages wait for the next one. */
  tell(message: ShellMessage) {
    if (this.socket) this.socket.send(encodeMessage(message));
    else this.unsent.push(message);
    if (this.unsent.length > 1000) this.unsent.shift();
  }

  setSettings(settings: PageSettings) {
    this.settings = settings;
    if (this.socket) this.tell(["settings", settings]);
  }

  /** The document is about to go: what is sent from now on is for the next one. */
  disconnect() {
    this.socket = undefined;
  }

  connect(socket: WebSocket) {
    let sender = this.sender(this.origin);
    socket.on("message", (data: Buffer, isBinary) => {
      if (this.window.destroyed) return;
      const message: PageMessage = decodeMessage(isBinary ? data : data.toString());
      if (message[0] === "page") sender = this.sender(message[1]);
      else void this.receive(message, sender, socket);
    });
    socket.on("close", () => {
      if (this.socket !== socket) return;
      this.disconnect();
      this.window.lookAfterPage();
    });
    this.socket = socket;
    this.tell(["settings", this.settings]);
    for (const message of this.unsent.splice(0)) this.tell(message);
  }

  answer(question: PageQuestion, page: string): unknown {
    if (question[0] === "zoom") return this.window.zoomFactor();
    if (question[0] === "navigate") return this.window.mayLeaveFor(fromServedAddress(question[1]));
    const [, channel, ...args] = question;
    return this.ipc.call(this.sender(page), channel, args);
  }

  private async receive(message: PageMessage, sender: Sender, socket: WebSocket) {
    if (message[0] === "send") {
      const [, channel, ...args] = message;
      this.ipc.tell(sender, channel, args);
    } else if (message[0] === "invoke") {
      const [, id, channel, ...args] = message;
      await answerWith(socket, id, this.ipc.invoke(sender, channel, args));
    } else if (message[0] === "zoom") {
      await answerWith(socket, message[1], this.window.setZoomFactor(message[2]));
    } else if (message[0] === "accelerator") this.window.emit("accelerator", message[1]);
    else if (message[0] === "command") this.window.emit("command", message[1]);
    else if (message[0] === "new-window") this.window.emit("new-window", { address: fromServedAddress(message[1]) });
  }

  /** Only the main frame of a page of this origin has the token; the rest of the address is the page's own word. */
  private sender(page: string): Sender {
    const isTrue = page.startsWith(`${this.origin}/`);
    return { window: this.window, isMainFrame: true, url: fromServedAddress(isTrue ? page : this.origin) };
  }
}

async function answerWith(socket: WebSocket, id: number, work: Promise<unknown>) {
  const answer = await work.then(
    (value): ShellMessage => ["answer", id, value],
    (error): ShellMessage => ["failure", id, messageOf(error)],
  );
  socket.send(encodeMessage(answer));
}
