import { createContext, useContext, useSyncExternalStore } from "react";

export interface Store<T> {
  get(): T;
  /** Answers a function that ends the subscription. */
  subscribe(listener: () => void): () => void;
}

/** Hands a store to every component below; each reads the part that it shows. */
const StoreSelectorContext = createContext<Store<any> | undefined>(undefined);

/**
 * What `select` takes from the store, or from nothing where no store is provided. The component renders again only when
 * that differs, so `select` must give back the same object as long as the store has not changed.
 */
export function useStoreSelector<T, Selection>(select: (value: T | undefined) => Selection): Selection {
  const store: Store<T> | undefined = useContext(StoreSelectorContext);
  const read = () => select(store?.get());
  return useSyncExternalStore(store?.subscribe ?? subscribeToNothing, read, read);
}

/** Reads the store when it is called, without a subscription. */
export function useStoreGetter<T>(): () => T | undefined {
  const store: Store<T> | undefined = useContext(StoreSelectorContext);
  return () => store?.get();
}

const subscribeToNothing = () => () => {};
