/*
 * Opens a blank window over the browser's debugging protocol and runs a script in it that builds
 * the dialog. Page and shell then talk in JSON: the page calls the `tellShell` binding, with an
 * `id` for a question and without one for the final result, and the shell replies by evaluating
 * `receiveAnswer` with the same id. `showDialog` settles on the first result, or on undefined when
 * the session detaches or the browser exits.
 */
import type { Browser } from "./browser.ts";
import type { Rect, ShellWindow } from "./shell.ts";

export interface DialogPage<Content> {
  content: Content;
  /** Builds the dialog. It travels as text, so it uses nothing but its arguments and what every page has. */
  build(content: Content, shell: DialogShell): void;
  size: { width: number; height: number };
  /** Answers the page's questions. */
  answer?(question: any): Promise<unknown>;
}

/** What a dialog's page can do. */
export interface DialogShell {
  ask(question: unknown): Promise<any>;
  /** Closes the dialog with a result. Closing its window is the same without one. */
  finish(result: unknown): void;
}

/** Shows a small window of our own, over the window that it belongs to, and answers its result. */
export async function showDialog<Content>(
  browser: Browser,
  page: DialogPage<Content>,
  owner: ShellWindow | undefined,
): Promise<any> {
  const { session, targetId } = await browser.openWindow("data:text/html,<!doctype%20html>");
  const { windowId } = await browser.pipe.browser.send("Browser.getWindowForTarget", { targetId });
  // Without a living owner only width and height are sent, and the position stays unset.
  const bounds = { ...page.size, ...(owner && !owner.destroyed ? centred(page.size, owner.bounds()) : {}) };
  void browser.pipe.browser.send("Browser.setWindowBounds", { windowId, bounds });

  const result = new Promise<any>((resolve) => {
    const dismiss = () => {
      browser.off("exit", dismiss);
      resolve(undefined);
    };
    session.once("detached", dismiss);
    browser.once("exit", dismiss);
    session.on("Runtime.bindingCalled", async ({ payload }) => {
      const { id, question, result } = JSON.parse(payload);
      // `finish(undefined)` arrives as `{}`, because JSON drops undefined, and so ends the dialog
      // without a result.
      if (id === undefined) return resolve(result);
      const answer = await page.answer?.(question).then(
        (value) => ({ value }),
        (error) => ({ failure: String(error.message) }),
      );
      void session.send("Runtime.evaluate", { expression: `receiveAnswer(${id}, ${JSON.stringify(answer)})` });
    });
  });
  void session.send("Runtime.runIfWaitingForDebugger");
  // A window closed while it still loads settles `result`, so the race keeps this wait from
  // hanging.
  await Promise.race([session.untilLoaded(), result]);
  // The binding is asked for before the script runs, since `runDialog` reads `tellShell` at its
  // start.
  void session.send("Runtime.addBinding", { name: "tellShell" });
  void session.send("Runtime.evaluate", {
    expression: `(${runDialog})(${page.build}, ${JSON.stringify(page.content)})`,
  });
  const answer = await result;
  void session.send("Page.close");
  return answer;
}

/**
 * Centres across, but leaves a third of the spare height above: a 640x520 dialog over an owner at
 * 100,50 of 1000x820 gets left 100 + 360 / 2 = 280 and top 50 + 300 / 3 = 150. Negative results
 * become 0.
 */
function centred(size: { width: number; height: number }, owner: Rect) {
  return {
    left: Math.max(0, Math.round(owner.x + (owner.width - size.width) / 2)),
    top: Math.max(0, Math.round(owner.y + (owner.height - size.height) / 3)),
  };
}

/**
 * Runs inside the page from its source text, so it cannot reach anything else in this module.
 */
function runDialog(build: DialogPage<any>["build"], content: any) {
  const { tellShell } = globalThis as any;
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let lastId = 0;
  (globalThis as any).receiveAnswer = (id: number, { value, failure }: { value?: unknown; failure?: string }) => {
    // An undefined value is lost in JSON, so `failure` alone tells success from failure.
    if (failure === undefined) waiting.get(id)?.resolve(value);
    else waiting.get(id)?.reject(new Error(failure));
    waiting.delete(id);
  };
  const finish = (result: unknown) => tellShell(JSON.stringify({ result }));
  const ask = (question: unknown) =>
    new Promise((resolve, reject) => {
      waiting.set(++lastId, { resolve, reject });
      tellShell(JSON.stringify({ id: lastId, question }));
    });
  const style = document.createElement("style");
  style.textContent = `
    :root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif; accent-color: #3b6fe0 }
    body { margin: 0; height: 100vh; box-sizing: border-box; padding: 16px; display: flex; flex-direction: column; gap: 10px }
    button, input, select { font: inherit; padding: 4px 12px }
    button { border: 1px solid #8886; border-radius: 6px; background: none; color: inherit; font-weight: 500 }
    footer button:last-child { border-color: #0047d6; background: #0047d6; color: #fff }
    button:focus-visible { outline: 2px solid #3b6fe0; outline-offset: 2px }
    footer { display: flex; gap: 8px; justify-content: flex-end; align-items: center }
  `;
  document.head.append(style);
  addEventListener("keydown", (event) => event.key === "Escape" && finish(undefined));
  build(content, { ask, finish });
}
