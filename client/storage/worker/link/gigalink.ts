/** One end of a link, as its other side sees it. */
export interface LinkerRef {
  current: unknown;
  type: "SharedLinkerRef" | "DedicatedLinkerRef";
  isEqual(other: LinkerRef): boolean;
}

/** What one side can be asked for. A handler gets the sender first, then the arguments of the command. */
export type CommandHandlers = Record<string, (sender: LinkerRef, ...args: any[]) => unknown>;

/** Carries commands over one kind of transport. */
export interface Linker {
  /** Called once, before any command is sent. */
  registerGigalink(handlers: CommandHandlers): void;
  sendCommand(command: string, args: unknown[]): Promise<unknown>;
  sendCommandToAll(command: string, args: unknown[]): Promise<{ ref: LinkerRef; result: unknown }[]>;
  sendCommandToRef(ref: LinkerRef, command: string, args: unknown[]): Promise<unknown>;
  getCurrentRefs(): LinkerRef[];
  /** Those that can be expected to answer soon, the liveliest first. */
  getResponsiveRefs?(): LinkerRef[];
  debugInfo(): LinkerDebugInfo;
}

export interface LoggedCommand {
  command: string;
  number: string;
  arguments: unknown[];
  startedAt: number;
  finishedAt?: number;
  error?: string;
}

export interface LinkerDebugInfo {
  lastLogs: { msg: string; happenedAt: number }[];
  lastErrors: { msg: string; happenedAt: number }[];
  runningCommands: LoggedCommand[];
  lastFailedCommands: LoggedCommand[];
  lastFinishedCommands: LoggedCommand[];
  lastHeartbeatAt: number;
  missedHeartbeatCounter: number;
  generation: number;
  linkerName: string;
}

/** The commands of the other side as functions: `H` is its table of handlers. */
export type CommandsOf<H> = {
  [K in keyof H]: H[K] extends (sender: LinkerRef, ...args: infer A) => infer R
    ? (...args: A) => Promise<Awaited<R>>
    : never;
};

const transferables = new WeakMap<object, Transferable[]>();

/** Joins this side's table of command handlers with that of its peers, whose commands it calls by name. */
export class Gigalink<Peer = Record<string, (sender: LinkerRef, ...args: any[]) => any>> {
  readonly send: CommandsOf<Peer>;
  readonly sendToAll: {
    [K in keyof CommandsOf<Peer>]: (...args: unknown[]) => Promise<{ ref: LinkerRef; result: any }[]>;
  };

  constructor(
    handlers: CommandHandlers,
    private readonly linker: Linker,
  ) {
    this.send = callsByName((command, args) => linker.sendCommand(command, args));
    this.sendToAll = callsByName((command, args) => linker.sendCommandToAll(command, args));
    linker.registerGigalink(handlers);
  }

  sendToRef(ref: LinkerRef): CommandsOf<Peer> {
    return callsByName((command, args) => this.linker.sendCommandToRef(ref, command, args));
  }

  getCurrentRefs(): LinkerRef[] {
    return this.linker.getCurrentRefs();
  }

  getResponsiveRefs(): LinkerRef[] {
    return this.linker.getResponsiveRefs?.() ?? this.linker.getCurrentRefs();
  }

  debugInfo(): LinkerDebugInfo {
    return this.linker.debugInfo();
  }

  getLinker(): Linker {
    return this.linker;
  }

  /** Says which buffers and ports are moved, not copied, when the value is sent as an argument or a result. */
  static transfer<V extends object>(value: V, objects: Transferable[]): V {
    transferables.set(value, objects);
    return value;
  }
}

export function transferablesOf(values: readonly unknown[]): Transferable[] {
  return values.flatMap((value) =>
    value !== null && typeof value === "object" ? (transferables.get(value) ?? []) : [],
  );
}

function callsByName<C>(call: (command: string, args: unknown[]) => Promise<unknown>): C {
  return new Proxy({} as object, {
    // A promise that resolves with this object asks it for `then`.
    get: (_target, command) =>
      typeof command === "string" && command !== "then" ? (...args: unknown[]) => call(command, args) : undefined,
  }) as C;
}
