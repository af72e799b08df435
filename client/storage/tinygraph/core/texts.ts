/** Numbers for texts that many nodes share, such as order keys. 0 stands for no text. */
export class Texts {
  private readonly texts: string[] = [""];
  private readonly numbers = new Map<string, number>();

  numberOf(text: string | undefined): number {
    if (!text) return 0;
    let number = this.numbers.get(text);
    if (number === undefined) {
      number = this.texts.push(text) - 1;
      this.numbers.set(text, number);
    }
    return number;
  }

  textOf(number: number): string {
    return this.texts[number] ?? "";
  }

  get count(): number {
    return this.numbers.size;
  }
}
