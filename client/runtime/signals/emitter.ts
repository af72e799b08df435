type Handler<A extends unknown[]> = (...args: A) => unknown;

/** Tells named events to handlers that may take their time: each one ends before the next begins. */
export interface Emitter<Events extends Record<string, unknown[]>> {
  /** Answers a function that removes this handler, also where it was added several times. */
  on<Name extends keyof Events>(name: Name, handler: Handler<Events[Name]>): () => void;
  /** Fails with the first handler that fails; those after it do not run. */
  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): Promise<void>;
}

export function createEmitter<Events extends Record<string, unknown[]> = Record<string, any[]>>(): Emitter<Events> {
  const handlersByName = new Map<keyof Events, Handler<any>[]>();
  return {
    on(name, handler) {
      const handlers = handlersByName.get(name);
      // A handler that is added during an `emit` still runs in it, a removed one too.
      if (handlers) handlers.push(handler);
      else handlersByName.set(name, [handler]);
      return () => {
        handlersByName.set(
          name,
          (handlersByName.get(name) ?? []).filter((other) => other !== handler),
        );
      };
    },
    async emit(name, ...args) {
      for (const handler of handlersByName.get(name) ?? []) await handler(...args);
    },
  };
}
