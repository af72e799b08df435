import { spawn } from "node:child_process";

export interface ProgramResult {
  /** -1 when the program doesn't exist or was ended by a signal. */
  code: number;
  output: string;
  errors: string;
}

/** Runs a program of the system with a list of arguments; no shell ever reads them. */
export function runProgram(program: string, args: string[]): Promise<ProgramResult> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ["ignore", "pipe", "pipe"] });
    const result = { code: -1, output: "", errors: "" };
    child.stdout.setEncoding("utf8").on("data", (text: string) => {
      result.output += text;
    });
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
      result.errors += text;
    });
    child.on("error", (error) => resolve({ ...result, errors: error.message }));
    child.on("close", (code) => resolve({ ...result, code: code ?? -1 }));
  });
}
