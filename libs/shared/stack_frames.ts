/** One place in the application's own code. Only the file's name: its folder may name the user. */
export interface StackFrame {
  fileName: string;
  line: number;
  column: number;
}

const MAX_STACK_LENGTH = 4096;
const MAX_LINES = 16;
const MAX_FRAMES = 8;

/** The frames of a stack trace, nothing when none can be read. `skip` leaves out that many lines at its start. */
export function parseStackFrames(stack: string | undefined, skip = 0): StackFrame[] | undefined {
  const lines = (stack ?? "")
    .slice(0, MAX_STACK_LENGTH)
    .split("\n")
    .slice(skip, skip + MAX_LINES);
  if (skip === 0 && /^[\w$]*(?:Error|Exception)(?::|$)/.test(lines[0]!.trim())) lines.shift();
  const frames = lines.flatMap((line) => parseStackFrame(line) ?? []).slice(0, MAX_FRAMES);
  return frames.length > 0 ? frames : undefined;
}

/** Looks past the first line, which is the error's heading. */
export function hasParsableStackFrame(stack: string | undefined): boolean {
  return parseStackFrames(stack, 1) !== undefined;
}

export function parseStackFrame(text: string): StackFrame | undefined {
  const [, place, line, column] = /^(.*):(\d{1,9}):(\d{1,9})\)?$/.exec(text.trim()) ?? [];
  const [fileName] = /(?<=^|[\\/]| \()[\w.-]{1,124}\.(?:js|mjs|cjs|ts|tsx)$/.exec(withoutCaller(place)) ?? [];
  return fileName ? { fileName, line: Number(line), column: Number(column) } : undefined;
}

/** The frames of whoever calls. */
export function getCallerStackFrames(): StackFrame[] | undefined {
  return parseStackFrames(new Error().stack, 1);
}

function withoutCaller(place = ""): string {
  return place.replace(/^(?:at |[^\\/@]*@)/, "").replace(/[?#].*$/, "");
}
