import path from "node:path";
import { createShell } from "#libs/shell/create_shell.ts";
import type { Shell } from "#libs/shell/shell.ts";

/**
 * A main process with nothing but the shell, steered by the test that forked it: each message is a function as text, called
 * with the shell.
 */
const userDataFolder = process.env.KESSARO_USER_DATA!;
const shell = createShell({
  name: "shell-test",
  title: "Shell test",
  version: "1.2.3",
  packaged: false,
  userDataFolder,
  resourcesFolder: import.meta.dirname,
  iconFile: "",
  command: ["touch", path.join(userDataFolder, "relaunched")],
});

process.on("message", async ({ id, work, args }: { id: number; work: string; args: unknown[] }) => {
  try {
    const run: (shell: Shell, ...args: unknown[]) => unknown = new Function(`return ${work}`)();
    process.send?.({ id, value: await run(shell, ...args) });
  } catch (error) {
    process.send?.({ id, failure: String(error) });
  }
});
process.on("disconnect", () => process.exit(1));
