/*
 * Passes bytes unchanged between a free local port and the backend, with one connection to the
 * backend for each that comes in. A cut ends the open connections and turns away new ones until it
 * is mended.
 */
import type { AddressInfo } from "node:net";
import { connect, createServer, type Server, type Socket } from "node:net";

/** The way of one device to the backend. Cut it, and only this device is offline. */
export class Cable {
  private readonly sockets = new Set<Socket>();
  private readonly server: Server;
  private isCut = false;

  private constructor(private readonly farEnd: URL) {
    this.server = createServer((near) => {
      if (this.isCut) return void near.destroy();
      const far = connect(Number(this.farEnd.port), this.farEnd.hostname);
      for (const [socket, other] of [
        [near, far],
        [far, near],
      ]) {
        this.sockets.add(socket);
        // An error without a listener would end the process; the close that follows does the
        // tidying.
        socket.on("error", () => {});
        socket.on("close", () => {
          this.sockets.delete(socket);
          other.destroy();
        });
        socket.pipe(other);
      }
    });
  }

  static async to(url: string): Promise<Cable> {
    const cable = new Cable(new URL(url));
    // Port 0 lets the system choose, so the address is known only after listening.
    await new Promise<void>((resolve) => cable.server.listen(0, "127.0.0.1", resolve));
    return cable;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  cut(): void {
    this.isCut = true;
    for (const socket of this.sockets) socket.destroy();
  }

  mend(): void {
    this.isCut = false;
  }

  remove(): void {
    // The server finishes closing only when no connection is left.
    this.cut();
    this.server.close();
  }
}
