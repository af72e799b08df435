/** Called once, at start-up. What belongs to learning from sources enters itself here; its work loads on first use. */
export function provideLearning(): void {}
