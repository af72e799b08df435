/*
 * Drives a real main process from Vitest. The program is built once into a temporary folder, and
 * each test forks its own process from it. Functions travel to that process as text and their
 * answers come back by number, while the page it shows is reached through the debugging port of
 * its browser. Text carries no closures, so what must outlive one call in the main process is put
 * in its global `kept`. A process stays in `running` until its end has been seen, and what is left
 * there after a test is killed.
 */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import http from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { build } from "vite";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import WebSocket from "ws";
import type { PageBridge } from "#libs/shared/page_bridge.ts";
import type { Shell, ShellWindow } from "#libs/shell/shell.ts";

/**
 * Exists in the page alone, so it may be used only inside functions given to `evaluate`; here in
 * the test it has a type but no value.
 */
declare const kessaroShell: PageBridge;
/** What the functions below keep in the main process. */
declare const kept: { window: ShellWindow; told: unknown[] };

const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-shell-"));
/**
 * The constructor adds a process and `ended` takes it out, so a test that fails halfway leaves its
 * processes here for `afterEach`.
 */
const running = new Set<MainProcess>();

beforeAll(async () => {
  // Dependencies are bundled too, because Node looks for packages upwards from the file that
  // imports them, and above a temporary folder there are none.
  await build({
    configFile: false,
    logLevel: "warn",
    root: path.dirname(import.meta.dirname),
    ssr: { target: "node", noExternal: true },
    build: {
      ssr: "e2e/shell_program.ts",
      outDir: path.join(folder, "program"),
      emptyOutDir: true,
      rollupOptions: { output: { entryFileNames: "main.js" } },
    },
  });
  // The desktop's own file dialog would wait for a person.
  mkdirSync(path.join(folder, "bin"));
  // The constructor puts this folder first in PATH, so these scripts are found before any
  // installed program of the same name, and they fail at once with status 5.
  for (const name of ["zenity", "kdialog"]) {
    writeFileSync(path.join(folder, "bin", name), "#!/bin/sh\nexit 5\n");
    // A newly written file is not executable, and without this bit the search through PATH would
    // pass over it.
    chmodSync(path.join(folder, "bin", name), 0o755);
  }
});
afterEach(async () => {
  // Stopping removes the process from the set during the loop, which a Set allows: the remaining
  // ones are still visited.
  for (const main of running) await main.stop();
});
// A file that appears while the tree is being deleted makes the removal fail with a "not empty"
// error, which the retries get over.
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

/** The small main process of `shell_program.ts`. */
class MainProcess {
  private child: ChildProcess;
  /**
   * Who waits for which answer, by the number of the call. Calls may overlap and be answered in
   * any order: a file dialog keeps its call open while others come and go.
   */
  private waiting = new Map<number, (answer: { value?: any; failure?: string }) => void>();
  private lastId = 0;

  /**
   * A folder of its own is made for each process unless one is passed in. Two processes with the
   * same folder compete for the same place, as the test of a later start needs.
   */
  constructor(
    readonly userDataFolder = mkdtempSync(path.join(folder, "data-")),
    args: string[] = [],
  ) {
    running.add(this);
    // Advanced serialization copies by structured clone, so byte arrays and undefined values
    // arrive as they are, where JSON would change them. The data folder goes through the
    // environment, not the command line, so `processes` does not count the main process itself.
    this.child = fork(path.join(folder, "program", "main.js"), args, {
      env: {
        ...process.env,
        PATH: `${path.join(folder, "bin")}:${process.env.PATH}`,
        KESSARO_USER_DATA: userDataFolder,
        KESSARO_DEBUG_PORT: "0",
      },
      serialization: "advanced",
    });
    this.child.on("message", (answer: { id: number; value?: unknown; failure?: string }) =>
      this.waiting.get(answer.id)?.(answer),
    );
  }

  /** Starts it and shows a page. */
  static async open(): Promise<MainProcess> {
    const main = new MainProcess();
    await main.run(async (shell) => {
      await shell.app.lock();
      await shell.app.start();
      // The functions sent later are built from text and see only globals, so a variable of this
      // function would be out of their reach.
      Object.assign(globalThis, { kept: { told: [] } });
      shell.session.serve("app", ({ url }) => {
        // Whatever else the browser asks for by itself, such as an icon, fails here instead of
        // getting the page.
        if (!url.endsWith(".html")) throw new Error(`There is no ${url}`);
        return new Response("<!doctype html><title>Page</title><body>", { headers: { "content-type": "text/html" } });
      });
      kept.window = shell.windows.create({ globals: { greeting: { text: "hello" } } });
      // The listener is in place before the load begins, so that even a very quick one cannot be
      // missed.
      const loaded = new Promise((resolve) => kept.window.once("load-finished", () => resolve(undefined)));
      kept.window.load("app://js/index.html");
      await loaded;
    });
    return main;
  }

  /** Runs a function in the main process. It travels as text. */
  run<Args extends unknown[], Value>(work: (shell: Shell, ...args: Args) => Value, ...args: Args) {
    // The function loses its surroundings on the way: constants, imports and helpers of this file
    // do not exist where it runs, so what it needs must be passed in `args`. The promise settles
    // when the child has awaited the result. An error arrives as its text only, so its class and
    // stack are lost.
    return new Promise<Awaited<Value>>((resolve, reject) => {
      const id = ++this.lastId;
      this.waiting.set(id, ({ value, failure }) => (failure ? reject(new Error(failure)) : resolve(value)));
      this.child.send({ id, work: String(work), args });
    });
  }

  /** The page that has this title. */
  async page(title = "Page"): Promise<Page> {
    // The browser writes this file once its debugging port is open; the port is on the first line.
    const note = path.join(this.userDataFolder, "browser", "DevToolsActivePort");
    // The pause stands in the loop's last clause, so `continue` goes through it as well. It tries
    // again every 50 ms until ten seconds are over.
    for (const deadline = Date.now() + 10_000; Date.now() < deadline; await sleep(50)) {
      const port = existsSync(note) && readFileSync(note, "utf8").split("\n")[0];
      // After a crash the file may still name the port of the dead browser. The refused connection
      // then counts as "not yet", and the next round reads the file again.
      const browser = port && (await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined));
      if (!browser) continue;
      // A window may have opened without having its title yet. On a miss the connection is dropped
      // and the next round starts with a fresh list of pages.
      for (const page of browser.contexts()[0].pages()) if ((await page.title()) === title) return page;
      await browser.close();
    }
    throw new Error(`There is no page "${title}"`);
  }

  async kill(signal: NodeJS.Signals) {
    this.child.kill(signal);
    return this.ended();
  }

  async ended(): Promise<number | null> {
    // Both codes are null only while the process runs. If it has already ended, "exit" will not
    // come again and waiting for it would hang. After a signal the exit code stays null, so the
    // answer is a number only for a process that ended by itself.
    if (this.child.exitCode === null && this.child.signalCode === null) await once(this.child, "exit");
    running.delete(this);
    return this.child.exitCode;
  }

  async stop() {
    // SIGKILL gives the main process no chance to clean up, so this also checks that its browser
    // goes away without being told.
    await this.kill("SIGKILL");
    await expect.poll(() => this.processes()).toEqual([]);
  }

  /** Command lines of all processes that use its folder. */
  processes(): string[] {
    // Linux lists each process as a folder named by its number; other entries, such as "self", are
    // left out.
    return readdirSync("/proc")
      .filter((entry) => /^\d+$/.test(entry))
      .map((id) => readCommand(id))
      .filter((command) => command.includes(this.userDataFolder));
  }
}

/**
 * A process may end between the listing and this read. The empty text contains no folder, so the
 * filter drops it.
 */
function readCommand(id: string) {
  try {
    return readFileSync(`/proc/${id}/cmdline`, "utf8");
  } catch {
    return "";
  }
}

test("page and main process talk in every way", async () => {
  const main = await MainProcess.open();
  const page = await main.page();
  await main.run((shell) => {
    shell.ipc.handle("reverse", (_sender, bytes: Uint8Array) => ({ bytes: bytes.reverse(), none: [undefined] }));
    shell.ipc.handle("fail", async () => {
      throw new Error("No such file");
    });
    shell.ipc.handleSync("add", (_sender, a: number, b: number) => a + b);
    shell.ipc.on("tell", (sender, ...args) => {
      kept.told.push(sender.window === kept.window, sender.isMainFrame, sender.url, ...args);
    });
    // Both are sent before the page has a listener. The page must still get them, and in this
    // order.
    kept.window.send("news", 1);
    kept.window.send("news", 2);
  });
  const answers = await page.evaluate(async () => {
    // Turns a rejection into its message, so that a failure can stand in the list of answers like
    // any other value.
    const failureOf = (channel: string) => kessaroShell.invoke(channel).catch((error) => error.message);
    const { bytes, none } = await kessaroShell.invoke("reverse", new Uint8Array([1, 2, 3]));
    kessaroShell.send("tell", "a");
    const news: number[] = [];
    // `push` returns the new length, so the promise resolves with the second message.
    await new Promise<void>((resolve) => kessaroShell.on("news", (n) => news.push(n) === 2 && resolve()));
    return [
      (globalThis as any).greeting,
      [...bytes],
      none.length,
      kessaroShell.sendSync("add", 2, 3),
      await failureOf("fail"),
      await failureOf("unknown"),
      news,
      isSecureContext,
    ];
  });
  expect(answers).toEqual([
    { text: "hello" },
    [3, 2, 1],
    1,
    5,
    "No such file",
    "No handler registered for 'unknown'",
    [1, 2],
    true,
  ]);
  expect(await main.run(() => kept.told)).toEqual([true, true, "app://js/index.html", "a"]);
});

test("strangers get nothing: frames of other sites, other programs of this computer", async () => {
  const main = await MainProcess.open();
  const page = await main.page();
  await main.run((shell) => {
    shell.session.serve("local", ({ url, initiator }) => {
      // Every request that gets as far as this handler leaves a trace, so the list also shows
      // which ones were turned away before it.
      kept.told.push(url, initiator);
      return new Response("secret", { headers: { "access-control-allow-origin": "app://js" } });
    });
  });
  // The same function runs first in the page and then in the foreign frame, so only the place it
  // is called from differs.
  const ask = () =>
    fetch("http://local-files.kessaro.localhost/%2Fa%23b.txt", { credentials: "include" }).then(
      (response) => response.text(),
      () => "refused",
    );
  expect(await page.evaluate(ask)).toBe("secret");
  // The escapes %2F and %23 reach the handler undecoded, or the "#" would cut the name short.
  // `splice(0)` also empties the list, so the later comparison starts from nothing.
  expect(await main.run(() => kept.told.splice(0))).toEqual(["local://%2Fa%23b.txt", "app://js"]);
  // A different port makes this a different origin, though it is the same computer.
  const site = http.createServer((_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(`<a id="top" target="_top" href="https://example.org/top">top</a>
      <a id="new" target="_blank" href="https://example.org/new">new</a> <a id="mail" target="_top" href="mailto:a@b">mail</a>`);
  });
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  try {
    const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
    await page.evaluate((src) => {
      const frame = Object.assign(document.createElement("iframe"), { src });
      return new Promise((resolve) => {
        frame.onload = resolve;
        document.body.append(frame);
      });
    }, address);
    const [, frame] = page.frames();
    expect(await frame.evaluate(() => typeof (globalThis as any).kessaroShell)).toBe("undefined");
    expect(await frame.evaluate(ask)).toBe("refused");
    await main.run(() => {
      kept.window.on("new-window", ({ address }) => kept.told.push(address));
      kept.window.on("will-navigate", ({ address, prevent }) => {
        kept.told.push(address);
        prevent();
      });
    });
    // The mail link is clicked first and must leave no trace: only the other two addresses are
    // expected, one as a new window and one as a navigation.
    for (const link of ["#mail", "#new", "#top"]) await frame.click(link);
    const asked = ["https://example.org/new", "https://example.org/top"];
    await expect.poll(() => main.run(() => kept.told)).toEqual(asked);
    expect(await page.title()).toBe("Page");

    const port = await main.run((shell) => (shell as any).session.server.port as number);
    // A whole address in place of a path is how a client talks to a proxy. This request comes from
    // the test's own process and not from the browser, and is answered with 403.
    const asProxy = { port, path: "http://local-files.kessaro.localhost/%2Fetc%2Fpasswd" };
    const status = await new Promise((resolve) => http.get(asProxy, (response) => resolve(response.statusCode)));
    expect(status).toBe(403);
    const socket = new WebSocket(`ws://127.0.0.1:${port}/`, "guess", { origin: "http://js.kessaro.localhost" });
    // `once` rejects when an "error" event comes before the awaited one, which is how a refused
    // connection shows.
    await expect(once(socket, "open")).rejects.toThrow();
    // The list is unchanged, so neither the frame's request nor the one from outside has reached
    // the handler.
    expect(await main.run(() => kept.told)).toEqual(asked);
  } finally {
    // A connection that the browser keeps alive would otherwise hold the server open.
    site.closeAllConnections();
    site.close();
  }
});

test("a page cannot leave, nor open windows; its keys and buttons reach the main process", async () => {
  const main = await MainProcess.open();
  const page = await main.page();
  await main.run(() => {
    kept.window.setAccelerators(["CommandOrControl+Shift+T"]);
    for (const event of ["will-navigate", "new-window", "accelerator", "command"] as const) {
      // Navigations bring an object with an address, accelerators and commands a plain string;
      // `fact.address ?? fact` records either.
      kept.window.on(event, (fact: any) => {
        kept.told.push([event, fact.address ?? fact]);
        // Only addresses of the application itself may go on, so the reload at the end really
        // takes place while the links lead nowhere.
        if (!fact.address?.startsWith("app:")) fact.prevent?.();
      });
    }
  });
  await page.evaluate(() => {
    document.body.innerHTML = `
      <a id="link" href="https://example.org/a?b#c">link</a> <a id="other" href="zotero://x/%23" target="_blank">other</a>`;
  });
  await page.click("#link");
  await page.click("#link", { modifiers: ["Control"] });
  await page.click("#other");
  await page.evaluate(() => void open("https://example.org/open"));
  await page.keyboard.press("Control+Shift+T");
  // Button 3 is the "back" button of a mouse; it must arrive as the command "browser-back".
  await page.evaluate(() => dispatchEvent(new MouseEvent("mouseup", { button: 3, cancelable: true })));
  await page.evaluate(() => location.reload());
  await expect
    .poll(() => main.run(() => kept.told))
    .toEqual([
      ["will-navigate", "https://example.org/a?b#c"],
      ["new-window", "https://example.org/a?b#c"],
      ["new-window", "zotero://x/%23"],
      ["new-window", "https://example.org/open"],
      ["accelerator", "CommandOrControl+Shift+T"],
      ["command", "browser-back"],
      ["will-navigate", "app://js/index.html"],
    ]);
  expect(await main.run(() => kept.window.address())).toBe("app://js/index.html");
});

test("the window survives a crash of its page and of the whole browser", async () => {
  const main = await MainProcess.open();
  // Functions cannot be cloned into a message, so the crash travels as text inside the arguments
  // and is built again over there. The listener comes first, because the load to wait for is the
  // one that follows the crash.
  const loadAgain = (crash: (window: any) => void) => {
    return main.run(
      (_shell, work) =>
        new Promise<void>((resolve) => {
          kept.window.once("load-finished", resolve);
          new Function("window", `(${work})(window)`)(kept.window);
        }),
      String(crash),
    );
  };
  await loadAgain((window) => window.page.session.send("Page.crash"));
  await loadAgain((window) => window.around.browser.process.kill("SIGKILL"));
  // An answer from the bridge shows that the new page is connected to the main process, not merely
  // displayed.
  expect(await (await main.page()).evaluate(() => kessaroShell.getZoomFactor())).toBe(1);

  const pid = await main.run(() => process.pid);
  // Makes sure that there is something to disappear; otherwise the empty list below would prove
  // nothing.
  expect(main.processes().length).toBeGreaterThan(1);
  process.kill(pid, "SIGKILL");
  await expect.poll(() => main.processes()).toEqual([]);
});

test("a page that has something to write interrupts a restart, which then goes on", async () => {
  const main = await MainProcess.open();
  const page = await main.page();
  await main.run((shell) => {
    shell.ipc.on("written", () => kept.window.close());
  });
  // Without a listener, the test's own driver would answer the browser's question.
  page.on("dialog", () => {});
  // Only a page that somebody has used may object.
  await page.mouse.click(10, 10);
  await page.evaluate(() => {
    let hasWritten = false;
    // Objects to leaving until the page has written, and lets it go from then on.
    addEventListener("beforeunload", (event) => hasWritten || event.preventDefault());
    kessaroShell.on("write", () => {
      hasWritten = true;
      kessaroShell.send("written");
    });
  });
  await main.run((shell) => shell.app.restart());
  // Time enough for a restart that ignored the objection to close the page.
  await sleep(500);
  expect(await page.title()).toBe("Page");
  // The page notes that it has written and answers "written", on which the main process closes the
  // window. This time nothing objects, and the restart that was held up goes on.
  await main.run(() => kept.window.send("write"));
  expect(await main.ended()).toBe(0);
  // The shell's command for a new start is `touch` on this file, so its existence proves the
  // relaunch. It may appear a little after the old process has ended.
  await expect.poll(() => existsSync(path.join(main.userDataFolder, "relaunched"))).toBe(true);
});

test("a later start hands over its arguments, and a new one gets the place after a relaunch", async () => {
  const main = await MainProcess.open();
  // What a function returns is sent back as its answer, so `void` drops the result of `on`, which
  // nobody needs here.
  await main.run((shell) => void shell.app.on("second-start", (args) => kept.told.push(args)));
  const second = new MainProcess(main.userDataFolder, ["kessaro://new", "ü"]);
  expect(await second.run((shell) => shell.app.lock())).toBe(false);
  expect(await main.run(() => kept.told)).toEqual([["kessaro://new", "ü"]]);

  // Nobody awaits this answer, since the process may be gone before it can give one.
  void main.run((shell) => void shell.app.relaunch());
  // It asks while the first one is about to end, and waits for that.
  expect(await second.run((shell) => shell.app.lock())).toBe(true);
  expect(await main.ended()).toBe(0);
  await expect.poll(() => existsSync(path.join(main.userDataFolder, "relaunched"))).toBe(true);
});

/** The window may be gone before the driver hears that its click has arrived. */
async function clickToClose(dialog: Page, label: string): Promise<void> {
  await dialog.click(`text=${label}`).catch((error) => {
    if (!dialog.isClosed()) throw error;
  });
}

test("files are chosen in a window of our own where the desktop has none", async () => {
  const main = await MainProcess.open();
  const files = path.join(main.userDataFolder, "files");
  mkdirSync(path.join(files, "inner"), { recursive: true });
  // One name for each rule of the list: a9 comes before a10 by number and not by letter, the
  // picture does not fit the filter, and the hidden file is left out.
  for (const name of ["a10.txt", "a9.txt", "b.png", ".hidden.txt"]) writeFileSync(path.join(files, name), "");
  // Not awaited yet: it settles only when the dialog below has been answered.
  const choice = main.run(
    (shell, defaultPath) =>
      shell.dialogs.open({
        title: "Choose texts",
        defaultPath,
        filters: [{ name: "Texts", extensions: ["txt"] }],
        properties: ["multiSelections"],
      }),
    files,
  );
  const dialog = await main.page("Choose texts");
  await expect.poll(() => dialog.locator("option:not([value=''])").allTextContents()).toContain("a9.txt");
  expect(await dialog.locator("#entries option").allTextContents()).toEqual(["inner/", "a9.txt", "a10.txt"]);
  await dialog.selectOption("#entries", ["a9.txt", "a10.txt"]);
  await clickToClose(dialog, "Open");
  const filePaths = [path.join(files, "a9.txt"), path.join(files, "a10.txt")];
  expect(await choice).toEqual({ canceled: false, filePaths });

  const cancelled = main.run((shell) =>
    shell.dialogs.save({ title: "Save it", defaultPath: "no such folder/new.txt" }),
  );
  const saving = await main.page("Save it");
  // The suggested folder does not exist, yet the dialog must begin in some folder.
  await expect.poll(() => saving.inputValue("#folder")).not.toBe("");
  await saving.fill("#folder", path.join(files, "gone"));
  await saving.press("#folder", "Enter");
  await saving.getByText("There is no such folder.").waitFor();
  await clickToClose(saving, "Cancel");
  expect(await cancelled).toEqual({ canceled: true, filePath: undefined });
});
