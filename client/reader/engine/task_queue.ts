/** What is done first. */
export const Urgency = { VISIBLE: 0, SHARPER: 1, TEXT: 2, NEAR: 3, LATER: 4 } as const;

interface Task {
  priority: number;
  run(): Promise<void>;
}

/** Runs one thing after the other, the most urgent first: the lowest number, and of equals whoever came first. */
export class TaskQueue {
  private readonly waiting: Task[] = [];
  private isRunning = false;

  run<T>(priority: number, work: () => Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      this.waiting.push({ priority, run: () => work().then(resolve, reject) });
      if (!this.isRunning) void this.runAll();
    });
  }

  private async runAll(): Promise<void> {
    this.isRunning = true;
    // What comes in the same task is put in order, too.
    await Promise.resolve();
    while (this.waiting.length > 0) {
      const next = this.waiting.reduce((first, task) => (task.priority < first.priority ? task : first));
      this.waiting.splice(this.waiting.indexOf(next), 1);
      await next.run();
    }
    this.isRunning = false;
  }
}
