import type { ReactElement } from "react";
import { Omnibar } from "./omnibar/omnibar.tsx";

/** The search field as a page of its own, with room for more results. */
export function SearchPage({ initialQuery }: { initialQuery?: string }): ReactElement {
  return (
    <div className="mx-auto flex h-full max-w-[768px] flex-col px-6 pt-11 pb-6">
      <Omnibar kind="search" numResults={50} initialQuery={initialQuery} className="flex-1" />
    </div>
  );
}
