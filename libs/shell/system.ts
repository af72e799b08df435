import { spawn } from "node:child_process";
import os from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { runProgram } from "./programs.ts";
import type { ShellSystem } from "./shell.ts";

/** What other programs do for the application. */
export class System implements ShellSystem {
  async openExternal(address: string) {
    // What follows the scheme is the other program's business; only something that reads as an option must not pass.
    if (!/^[a-z][a-z0-9+.-]*:/i.test(address)) throw new Error(`Not an address: ${address}`);
    const failure = await open(address);
    if (failure) throw new Error(failure);
  }

  openPath(file: string) {
    return open(path.resolve(file));
  }

  reveal(file: string) {
    void revealFile(path.resolve(file));
  }

  async askForMediaAccess(): Promise<boolean> {
    throw new Error("This system has no request for media access");
  }

  isOnline() {
    return Object.values(os.networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal));
  }

  setTheme() {}
}

/** Answers what went wrong, or an empty text. */
function open(target: string): Promise<string> {
  return new Promise((resolve) => {
    // On its own, with no pipe to this process: the opened program may run on after the application has ended.
    const opener = spawn(process.platform === "darwin" ? "open" : "xdg-open", [target], {
      stdio: "ignore",
      detached: true,
    });
    opener.unref();
    opener.on("error", (error) => resolve(error.message));
    opener.on("exit", (code) =>
      resolve(code === 0 ? "" : (openerFailures[code ?? 0] ?? `${target} could not be opened`)),
    );
    // Some openers end only with the program that they have opened.
    setTimeout(() => resolve(""), 5000).unref();
  });
}

const openerFailures: Record<number, string | undefined> = {
  2: "The file does not exist",
  3: "No program was found that opens this",
};

async function revealFile(file: string) {
  if (process.platform === "darwin") return void runProgram("open", ["-R", file]);
  // A comma would end the list's item; the address has it encoded.
  const address = pathToFileURL(file).href.replaceAll(",", "%2C").replaceAll("'", "%27");
  const { code } = await runProgram("gdbus", [
    "call",
    "--session",
    "--dest=org.freedesktop.FileManager1",
    "--object-path=/org/freedesktop/FileManager1",
    "--method=org.freedesktop.FileManager1.ShowItems",
    `['${address}']`,
    "",
  ]);
  if (code !== 0) await open(path.dirname(file));
}
