import { execFile } from "node:child_process";
import path from "node:path";
import { promisify } from "node:util";

const LOCAL_DRIVE_TYPES = ["Fixed", "Removable", "CDRom", "Ram"];

export function isSystemDrive(root: string): boolean {
  return root.toLowerCase() === `${process.env.SystemDrive ?? "C:"}\\`.toLowerCase();
}

/** A drive letter may stand for a place on the network. Only the system can tell. `root` is like "D:\". */
export async function isLocalDrive(root: string): Promise<boolean> {
  const windowsFolder = process.env.SystemRoot ?? "C:\\Windows";
  const program = path.join(windowsFolder, "System32/WindowsPowerShell/v1.0/powershell.exe");
  const command = `[System.IO.DriveInfo]::new('${root}').DriveType.ToString()`;
  const words = ["-NoProfile", "-NonInteractive", "-Command", command];
  const { stdout } = await promisify(execFile)(program, words, { windowsHide: true });
  return LOCAL_DRIVE_TYPES.includes(stdout.trim());
}
