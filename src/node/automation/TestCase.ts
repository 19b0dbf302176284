/** How a check has ended: as it should, not so, or without having been possible. */
export const TestResult = { SUCCESS: "SUCCESS", FAIL: "FAIL", ERROR: "ERROR" } as const;
type TestResult = keyof typeof TestResult;

const texts: Readonly<Record<TestResult, string>> = { SUCCESS: "测试通过", FAIL: "测试不通过", ERROR: "测试环境异常" };

/** One check of the program on itself, as the performance dump shows it. */
export class TestCase {
  result: TestResult = "SUCCESS";
  desciption = "";

  constructor(readonly caseName: string) {}

  setResult(result: TestResult): void {
    this.result = result;
    this.desciption = texts[result];
  }

  /** Details, in the place of the result's own text. */
  setDesciption(text: string): void {
    this.desciption = text;
  }

  toString(): string {
    return `\n测试用例: ${this.caseName}\n通过：${this.result}\n详细：${this.desciption}\n`;
  }
}
