import { createContext, type ReactElement, type ReactNode, useContext, useState } from "react";
import { useIsomorphicLayoutEffect } from "../hooks/use_isomorphic_layout_effect.ts";

interface NoticeQueue {
  first: symbol | undefined;
  join(notice: symbol): () => void;
}
const NoticesContext = createContext<NoticeQueue | undefined>(undefined);

/** Of all notices below it, one is shown at a time: the one that came first. */
export function NoticesProvider({ children }: { children: ReactNode }): ReactElement {
  const [waiting, setWaiting] = useState<readonly symbol[]>([]);
  const [join] = useState(() => (notice: symbol) => {
    setWaiting((before) => [...before, notice]);
    return () => setWaiting((before) => before.filter((each) => each !== notice));
  });
  return <NoticesContext value={{ first: waiting[0], join }}>{children}</NoticesContext>;
}

/** Whether it is the turn of the calling component's notice. Without a provider above it, it always is. */
export function useIsNoticeShown(): boolean {
  const queue = useContext(NoticesContext);
  const [notice] = useState(() => Symbol("notice"));
  const join = queue?.join;
  useIsomorphicLayoutEffect(() => join?.(notice), [join, notice]);
  return !queue || queue.first === notice;
}
