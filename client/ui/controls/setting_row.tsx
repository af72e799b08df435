import { type ReactElement, type ReactNode, useId } from "react";
import { SectionHeading } from "../display/text.tsx";

export interface SettingRowProps {
  title: ReactNode;
  /** One sentence that says what changes for the person. */
  hint?: ReactNode;
  /** The control, which must take the id as its `aria-labelledby`. */
  control(titleId: string): ReactNode;
}

/** One setting: its name and meaning on the left, its control on the right. */
export function SettingRow({ title, hint, control }: SettingRowProps): ReactElement {
  const id = useId();
  return (
    <div className="flex min-h-[52px] flex-wrap items-center gap-x-6 gap-y-2 border-t px-4 py-2.5 text-ui first:border-t-0">
      {/* A control that would leave it less room stands below it. */}
      <div className="min-w-0 flex-[1_1_110px]">
        <div id={id} className="font-medium">
          {title}
        </div>
        {hint && <div className="text-sm zq-clr-content-tertiary">{hint}</div>}
      </div>
      {control(id)}
    </div>
  );
}

/** Settings that belong together, under one heading. */
export function SettingGroup({ title, children }: { title?: ReactNode; children: ReactNode }): ReactElement {
  return (
    <section>
      {title && <SectionHeading>{title}</SectionHeading>}
      <div className="mt-2 rounded-md border">{children}</div>
    </section>
  );
}
