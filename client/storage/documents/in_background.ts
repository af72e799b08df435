/** For work that nobody waits for. Its failure is not lost: the job in which it runs reports it. */
export function inBackground(job: Promise<unknown>): void {
  job.catch(() => {});
}
