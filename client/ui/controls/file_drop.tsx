import { type DragEvent, type ReactElement, type ReactNode, useRef, useState } from "react";
import { UploadIcon } from "../icons/icons.ts";
import { FileInput } from "./file_input.tsx";

interface FileDropProps {
  /** What the file picker offers, as `accept` of a file input. */
  accept: string;
  multiple?: boolean;
  /** `entries`: of what was dropped, among which may be folders. */
  onFiles(files: readonly File[], entries?: readonly (FileSystemEntry | null)[]): void;
  children: ReactNode;
  /** Its height, if that isn't the usual one. */
  className?: string;
  "data-test"?: string;
}

/** A place for files: dropped on it, or chosen after a click. */
export function FileDrop({
  children,
  className = "h-24",
  multiple = false,
  onFiles,
  ...picker
}: FileDropProps): ReactElement {
  const input = useRef<HTMLInputElement>(null);
  const [isDropping, setDropping] = useState(false);
  const onDrop = (event: DragEvent) => {
    event.preventDefault();
    setDropping(false);
    const { files, items } = event.dataTransfer;
    // They can be read while the drop lasts.
    onFiles(
      [...files],
      Array.from(items, (item) => item.webkitGetAsEntry()),
    );
  };
  return (
    <>
      <FileInput {...picker} multiple={multiple} ref={input} onFiles={onFiles} />
      <button
        type="button"
        className={`flex ${className} flex-col items-center justify-center gap-2 rounded-md border border-dashed zq-clr-content-secondary hover:zq-clr-background-secondary ${isDropping ? "zq-clr-border-accent" : "zq-clr-border-strong"}`}
        onClick={() => input.current!.click()}
        onDragOver={(event) => {
          event.preventDefault();
          setDropping(true);
        }}
        onDragLeave={() => setDropping(false)}
        onDrop={onDrop}
      >
        <UploadIcon size={20} />
        {children}
      </button>
    </>
  );
}
