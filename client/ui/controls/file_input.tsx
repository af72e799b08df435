import type { ReactElement, Ref } from "react";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";

interface FileInputProps {
  ref: Ref<HTMLInputElement>;
  /** By default every kind of file from which a source can be made. */
  accept?: string;
  multiple?: boolean;
  onFiles(files: readonly File[]): void;
  "data-test"?: string;
}

/** Opened by a button of its owner. */
export function FileInput({
  accept = endingsOfSources(),
  multiple = true,
  onFiles,
  ...rest
}: FileInputProps): ReactElement {
  return (
    <input
      {...rest}
      type="file"
      accept={accept}
      multiple={multiple}
      hidden
      onChange={({ target }) => {
        const files = [...(target.files ?? [])];
        // The same file can be chosen again.
        target.value = "";
        if (files.length > 0) onFiles(files);
      }}
    />
  );
}

function endingsOfSources(): string {
  return importedFileKinds
    .all()
    .flatMap(({ endings }) => endings)
    .join();
}
