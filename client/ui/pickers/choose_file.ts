/** Asks for one file. Nothing when none is chosen. */
export function chooseFile(accept: string, name: string): Promise<File | undefined> {
  const input = document.createElement("input");
  input.type = "file";
  input.accept = accept;
  input.dataset.test = name;
  input.hidden = true;
  return new Promise((resolve) => {
    // Both events end here: after a cancel the list of this new input is empty, so the promise
    // resolves with undefined and does not stay pending.
    const end = () => {
      input.remove();
      resolve(input.files?.[0]);
    };
    input.addEventListener("cancel", end);
    input.addEventListener("change", end);
    document.body.append(input);
    input.click();
  });
}
