type Phase = "read" | "write" | "postWrite";

export interface FrameTask {
  readonly phase: Phase;
  run(time: number): void;
  /** Runs in every frame until it is cancelled. */
  readonly repeats: boolean;
}

/**
 * What a canvas does once a frame: first all that reads the layout, then all that writes to the page, then what follows.
 * Measuring between two writes would make the browser lay the page out again for each.
 */
export class FrameScheduler {
  private tasks = new Set<FrameTask>();
  private frame?: number;
  private flushing?: Phase;

  read(run: FrameTask["run"], { repeats = false } = {}): FrameTask {
    return this.add({ phase: "read", run, repeats });
  }

  write(run: FrameTask["run"], { repeats = false } = {}): FrameTask {
    return this.add({ phase: "write", run, repeats });
  }

  postWrite(run: FrameTask["run"]): FrameTask {
    return this.add({ phase: "postWrite", run, repeats: false });
  }

  cancel(task: FrameTask | undefined): void {
    if (task) this.tasks.delete(task);
  }

  isFlushingPhase(phase: Phase): boolean {
    return this.flushing === phase;
  }

  dispose(): void {
    this.tasks.clear();
    if (this.frame !== undefined) cancelAnimationFrame(this.frame);
    this.frame = undefined;
  }

  private add(task: FrameTask): FrameTask {
    this.tasks.add(task);
    this.frame ??= requestAnimationFrame(this.flush);
    return task;
  }

  private readonly flush = (time: number): void => {
    this.frame = undefined;
    try {
      for (const phase of ["read", "write", "postWrite"] as const) {
        this.flushing = phase;
        // Anew for each phase: what a read asks to be written is written in the same frame.
        for (const task of [...this.tasks]) {
          // An earlier one may have cancelled it.
          if (task.phase !== phase || !this.tasks.has(task)) continue;
          if (!task.repeats) this.tasks.delete(task);
          task.run(time);
        }
      }
    } finally {
      this.flushing = undefined;
      if (this.tasks.size > 0) this.frame ??= requestAnimationFrame(this.flush);
    }
  };
}
