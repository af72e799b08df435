import { spawn } from "node:child_process";

export interface ProgramResult {
  /** -1 when the program doesn't exist or was ended by a signal. */
  code: number;
  output: string;
}

/** Runs a program of the system with a list of arguments; no shell ever reads them. */
export function runProgram(program: string, args: string[]): Promise<ProgramResult> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ["ignore", "pipe", "ignore"] });
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text: string) => {
      output += text;
    });
    child.on("error", () => resolve({ code: -1, output }));
    child.on("close", (code) => resolve({ code: code ?? -1, output }));
  });
}
