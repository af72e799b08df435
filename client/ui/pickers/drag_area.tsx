import { type ReactElement, type ReactNode, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { UploadIcon } from "../icons/icons.ts";

export interface DragAreaProps {
  onFiles(files: File[]): void;
  /** What the system's dialog offers, as for a file input. What is dropped can be anything: the caller checks it. */
  accept?: string;
  multiple?: boolean;
  children?: ReactNode;
}

/** Takes files that are dropped on it, or chosen after a click. */
export function DragArea({ onFiles, accept, multiple, children }: DragAreaProps): ReactElement {
  const [isOver, setOver] = useState(false);
  const take = (files: FileList | null) => {
    if (files?.length) onFiles([...files].slice(0, multiple ? undefined : 1));
  };
  return (
    <label
      className={`relative flex cursor-pointer flex-col items-center gap-2 rounded-md border border-dashed p-6 text-center text-ui zq-clr-content-secondary outline-(--border-accent) transition-colors has-focus-visible:outline-2 ${isOver ? "zq-clr-border-accent zq-clr-background-accent" : "zq-clr-border-strong hover:zq-clr-background-secondary"}`}
      onDragOver={(event) => {
        if (!event.dataTransfer.types.includes("Files")) return;
        event.preventDefault();
        setOver(true);
      }}
      onDragLeave={() => setOver(false)}
      onDrop={(event) => {
        event.preventDefault();
        setOver(false);
        take(event.dataTransfer.files);
      }}
    >
      <UploadIcon size={20} />
      {children ?? translate("Drop a file here, or click to choose one")}
      <input
        type="file"
        className="sr-only"
        accept={accept}
        multiple={multiple}
        onChange={({ target }) => {
          take(target.files);
          // Or the same file could not be chosen again.
          target.value = "";
        }}
      />
    </label>
  );
}
