const STEP_TAG = /(<\s*steps\s*>|<\s*\/\s*(?:steps|step|alt[_-]steps)\s*>|<\s*(?:step|alt[_-]steps)(?:\s[^<>]*)?>)/gi;

/** Makes lists of steps well nested: closes what was left open, opens what a step needs around it, and drops ends without a beginning. */
export function normalizeStepTags(text: string): string {
  let [isInList, isInStep, isInAlternative] = [false, false, false];
  const endStep = () => {
    const end = isInStep ? "</step>" : "";
    isInStep = false;
    return end;
  };
  const endList = () => {
    const end = isInList ? `${endStep()}</steps>` : "";
    isInList = false;
    return end;
  };
  const endAlternative = () => {
    const end = isInAlternative ? "</alt_steps>" : "";
    isInAlternative = false;
    return end;
  };
  const rewrite = (tag: string): string => {
    const [, slash, name, rest] = /^<\s*(\/?)\s*(steps|step|alt[_-]steps)(.*?)\s*>$/is.exec(tag)!;
    const kind = name.toLowerCase().replace("-", "_");
    if (slash) {
      if (kind === "step") return endStep();
      return kind === "steps" ? endList() : isInAlternative ? endList() + endAlternative() : "";
    }
    if (kind === "steps") {
      const ends = endList() + endAlternative();
      isInList = true;
      return `${ends}<steps>`;
    }
    if (kind === "alt_steps") {
      const ends = endList() + endAlternative();
      isInAlternative = true;
      return `${ends}<alt_steps${rest}>`;
    }
    const start = isInList ? endStep() : "<steps>";
    isInList = true;
    isInStep = true;
    return `${start}<step${rest}>`;
  };
  // Fenced text has odd numbers.
  const pieces = text.split("```").map((piece, n) => (n % 2 === 0 ? piece.replace(STEP_TAG, rewrite) : piece));
  pieces[pieces.length - 1 - ((pieces.length - 1) % 2)] += endList() + endAlternative();
  return pieces.join("```");
}

const htmlTags: Readonly<Record<string, string>> = { steps: "ol", step: "li", alt_steps: "div" };

/** Steps as numbered lists, and other ways to do something as lists of their own. */
export function stepsAsLists(text: string): string {
  if (text.search(STEP_TAG) === -1) return text;
  return normalizeStepTags(text).replace(STEP_TAG, (tag) => {
    const [, slash, name] = /^<\s*(\/?)\s*(\w+)/.exec(tag)!;
    return `<${slash}${htmlTags[name!]}>`;
  });
}
