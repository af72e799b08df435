import type { ReactElement, ReactNode } from "react";

/** A bare window with something short to read in its middle. */
export function FullWindow({ title, children }: { title: ReactNode; children: ReactNode }): ReactElement {
  return (
    <main className="grid h-full overflow-y-auto p-6 [place-items:safe_center]">
      <div className="w-full max-w-[420px] text-center">
        <h1 className="font-semibold text-xl">{title}</h1>
        <div className="mt-2 text-balance text-ui zq-clr-content-secondary">{children}</div>
      </div>
    </main>
  );
}
