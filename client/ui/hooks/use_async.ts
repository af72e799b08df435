import { type DependencyList, useEffect, useRef, useState } from "react";
import { IterationWarning } from "#client/diagnostics/iteration_warning.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";

/**
 * The result of `run`, which starts anew whenever a dependency changes. Until the next result comes the last one stays;
 * one that comes too late is dropped. A failure reaches the error reporter as an unhandled rejection.
 */
export function useAsync<T>(run: () => Promise<T>, deps: DependencyList): T | undefined;
export function useAsync<T>(run: () => Promise<T>, deps: DependencyList, initial: T): T;
export function useAsync<T>(run: () => Promise<T>, deps: DependencyList, initial?: T): T | undefined {
  const [value, setValue] = useState(() => initial);
  const warning = useRef<IterationWarning>(undefined);
  warning.current ??= new IterationWarning("useAsync call");

  useEffect(
    () => {
      let isLatest = true;
      void run().then(async (result) => {
        warning.current?.trigger();
        if (!isLatest) return;
        await waitOneTick();
        setValue(() => result);
      });
      return () => {
        isLatest = false;
      };
    },
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what the function depends on
    deps,
  );
  return value;
}

export interface LoaderState<T> {
  /** The last result, also while the next one is loading and after a failure. */
  state: T | undefined;
  loading: boolean;
  error: unknown;
  /** Loads again; rejects when that fails. */
  recompute(): Promise<void>;
}

/** Like `useAsync`, and tells how it stands. One load runs at a time; what is asked for meanwhile follows once. */
export function useAsyncWithLoader<T>(loader: () => Promise<T>, deps: DependencyList): LoaderState<T> {
  const [{ state, loading, error }, setShown] = useState<Omit<LoaderState<T>, "recompute">>({
    state: undefined,
    loading: true,
    error: null,
  });
  const current = useRef({ loader, runNumber: 0 });
  const flag = useRef<WaitableFlag>(undefined);
  flag.current ??= new WaitableFlag("useAsyncWithLoader");

  const load = async () => {
    const runNumber = ++current.current.runNumber;
    const show = (shown: Partial<LoaderState<T>>) => {
      if (runNumber === current.current.runNumber) setShown((before) => ({ ...before, ...shown }));
    };
    show({ loading: true, error: null });
    try {
      show({ state: await current.current.loader(), loading: false });
    } catch (failure) {
      show({ error: failure, loading: false });
      throw failure;
    }
  };
  const recompute = async () => {
    await flag.current?.runOneSimultaneously(load);
  };

  useEffect(
    () => {
      current.current.loader = loader;
      void recompute();
    },
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what the loader depends on
    deps,
  );
  return { state, loading, error, recompute };
}

/** For a button that starts something slow: `run` does nothing while it is at work, also within one event. */
export function useAsyncAction(action: () => Promise<unknown>): { isLoading: boolean; run(): Promise<void> } {
  const [isLoading, setLoading] = useState(false);
  const isBusy = useRef(false);
  return {
    isLoading,
    async run() {
      if (isBusy.current) return;
      isBusy.current = true;
      setLoading(true);
      try {
        await action();
      } finally {
        isBusy.current = false;
        setLoading(false);
      }
    },
  };
}

/** An effect that takes its time. What its promise resolves to undoes it. */
export function useAsyncEffect(effect: () => Promise<undefined | (() => void)>, deps: DependencyList): void {
  useEffect(
    () => {
      const undo = effect();
      return () => {
        void undo.then(
          (run) => run?.(),
          () => {},
        );
      };
    },
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names them
    deps,
  );
}
