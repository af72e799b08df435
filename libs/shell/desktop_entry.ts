import { mkdir, readFile, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { runProgram } from "./programs.ts";
import type { ShellOptions } from "./shell.ts";

/** Makes the application the system's handler of these schemes, by a desktop entry of the user's own. */
export async function claimSchemes(
  schemes: readonly string[],
  { name, title, iconFile }: Pick<ShellOptions, "name" | "title" | "iconFile">,
  command: string[],
): Promise<boolean> {
  if (process.platform !== "linux") return false;
  const folder = path.join(process.env.XDG_DATA_HOME || path.join(os.homedir(), ".local", "share"), "applications");
  const file = path.join(folder, `${name}.desktop`);
  const types = schemes.map((scheme) => `x-scheme-handler/${scheme}`);
  const entry = `[Desktop Entry]
Type=Application
Name=${title}
Exec=${command.map(quote).join(" ")} %u
Icon=${iconFile}
Terminal=false
Categories=Office;
StartupWMClass=${name}
MimeType=${types.join(";")};
`;
  const before = await readFile(file, "utf8").catch(() => "");
  if (before !== entry) {
    await mkdir(folder, { recursive: true });
    await writeFile(file, entry);
  }
  const { code } = await runProgram("xdg-mime", ["default", `${name}.desktop`, ...types]);
  return code === 0;
}

/** Desktop entries have quoting rules of their own, and "%" begins a placeholder. */
function quote(word: string) {
  return `"${word
    .replace(/(["`$\\])/g, "\\$1")
    .replaceAll("\\", "\\\\")
    .replaceAll("%", "%%")}"`;
}

/** Docks and launchers that know this message show the count at the application's icon. */
export function setBadge(name: string, count: number) {
  void runProgram("gdbus", [
    "emit",
    "--session",
    "--object-path=/",
    "--signal=com.canonical.Unity.LauncherEntry.Update",
    `"application://${name}.desktop"`,
    `{"count": <int64 ${Math.max(0, Math.floor(count))}>, "count-visible": <${count > 0}>}`,
  ]);
}
