import { mkdirSync, openSync, renameSync, statSync, writeSync } from "node:fs";
import path from "node:path";
import { format } from "node:util";

export interface LogMessage {
  data: unknown[];
  date: Date;
  level: string;
  scope?: string;
}

const LARGEST_LOG_BYTES = 10_000_000;
const consoleLevels = { log: "info", info: "info", warn: "warn", error: "error", debug: "debug" } as const;

/** The file that people send when they ask for help: everything that this process says on its console. */
export class DebugLog {
  readonly file: string;
  private readonly handle: number;

  constructor(folder: string) {
    this.file = path.join(folder, "debug.log");
    mkdirSync(folder, { recursive: true });
    if (sizeOf(this.file) > LARGEST_LOG_BYTES) renameSync(this.file, path.join(folder, "debug.old.log"));
    this.handle = openSync(this.file, "a", 0o600);
  }

  /** Errors are still shown in the terminal, if there is one. */
  captureConsole(): void {
    const original = { ...console };
    for (const [method, level] of Object.entries(consoleLevels) as [keyof typeof consoleLevels, string][]) {
      console[method] = (...data: unknown[]) => {
        this.write({ data, date: new Date(), level });
        if (level === "error") original[method](...data);
      };
    }
  }

  private write(message: LogMessage): void {
    try {
      writeSync(this.handle, `${formatDesktopDebugLogLine(message)}\n`);
    } catch {
      // A full disk must not end the application, and there is nobody left to tell.
    }
  }
}

/** One line for each line of the message, each with its time and level, so that the file can be sorted and searched. */
export function formatDesktopDebugLogLine({ data, date, level, scope }: LogMessage): string {
  const prefix = `[${formatLogTimestamp(date)}] ${`[${level}]`.padEnd(8)}${scope ? ` (${scope})` : ""} `;
  return render(data)
    .split(/\r?\n/)
    .map((line) => prefix + line)
    .join("\n");
}

function formatLogTimestamp(date: Date): string {
  const two = (value: number) => String(value).padStart(2, "0");
  const day = `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(":");
  return `${day} ${time}.${String(date.getMilliseconds()).padStart(3, "0")}`;
}

function render(data: unknown[]): string {
  try {
    return format(...data);
  } catch (error) {
    return `[a message that cannot be shown: ${error instanceof Error ? error.message : "unknown"}]`;
  }
}

function sizeOf(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0;
}
