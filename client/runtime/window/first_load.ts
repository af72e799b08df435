const FIRST_LOAD_MS = 2000;
const IN_FIRST_LOAD = "in-first-load";

let hasFinished = false;

/** Whether this window has been there for longer than its first two seconds. */
export function hasFinishedFirstLoad(): boolean {
  return hasFinished;
}

/** Once for each page. Styles know the first seconds by a class of the body. */
export function startFirstLoad(): void {
  document.body.classList.add(IN_FIRST_LOAD);
  setTimeout(() => {
    hasFinished = true;
    document.body.classList.remove(IN_FIRST_LOAD);
  }, FIRST_LOAD_MS);
}
