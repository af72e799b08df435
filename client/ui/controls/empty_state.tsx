import type { ReactElement, ReactNode } from "react";
import type { Icon } from "../icons/make_icon.tsx";

export interface EmptyStateProps {
  icon?: Icon;
  /** In place of the icon. */
  picture?: ReactNode;
  title: ReactNode;
  /** What to do next, in one sentence, with the key that does it. */
  children?: ReactNode;
  /** The buttons that do it. */
  action?: ReactNode;
  className?: string;
}

export function EmptyState({
  icon: IconHandle,
  picture,
  title,
  children,
  action,
  className = "",
}: EmptyStateProps): ReactElement {
  return (
    <div className={`mx-auto flex max-w-[480px] flex-col items-center px-4 py-12 text-center ${className}`}>
      {picture}
      {IconHandle && (
        <span className="mb-4 grid size-11 place-items-center rounded-full zq-clr-background-tertiary zq-clr-content-secondary">
          <IconHandle size={20} />
        </span>
      )}
      <div className="max-w-[328px] font-semibold text-base">{title}</div>
      {children && <p className="mt-1 max-w-[328px] text-balance text-ui zq-clr-content-secondary">{children}</p>}
      {action && <div className="mt-4 flex flex-wrap justify-center gap-2">{action}</div>}
    </div>
  );
}
