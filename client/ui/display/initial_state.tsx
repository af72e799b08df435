import { createContext, type ReactElement, type ReactNode, useContext } from "react";

const InitialState = createContext<unknown>(null);

/** Hands what a screen was opened with to every component below. */
export function InitialStateProvider({
  initialState,
  children,
}: {
  initialState: unknown;
  children: ReactNode;
}): ReactElement {
  return <InitialState value={initialState}>{children}</InitialState>;
}

export function useInitialState<T>(): T | null {
  return useContext(InitialState) as T | null;
}
