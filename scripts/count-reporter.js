/** Ends a test run with one line: how many tests passed and how many failed. */
export default class CountReporter {
  onTestRunEnd(files, errors) {
    let passed = 0;
    // What breaks outside a test, and a file that cannot be loaded, count as failures too.
    let failed = errors.length;
    for (const file of files) {
      failed += file.errors().length;
      for (const test of file.children.allTests()) {
        const { state } = test.result();
        if (state === 'passed') passed += 1;
        if (state === 'failed') failed += 1;
      }
    }
    console.log(`${passed} passed, ${failed} failed`);
  }
}
