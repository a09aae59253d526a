/** Tells each failure when it happens, and nothing of what passes but the files of long groups. Sends the counts to who runs it. */
export default class TestReporter {
  counts = { passed: 0, failed: 0, skipped: 0 }

  onInit(vitest) {
    this.vitest = vitest
  }

  tell(name, errors, project) {
    this.vitest.logger.error(`FAILED  ${name}`)
    for (const error of errors) this.vitest.logger.printError(error, { project })
  }

  onTestCaseResult(test) {
    const { state, errors } = test.result()
    this.counts[state] += 1
    process.send?.(this.counts)
    if (state === 'failed') this.tell(`${test.module.relativeModuleId} > ${test.fullName}`, errors, test.project)
  }

  onTestSuiteResult(suite) {
    if (suite.errors().length > 0) this.tell(`${suite.module.relativeModuleId} > ${suite.fullName}`, suite.errors(), suite.project)
  }

  onTestModuleEnd(module) {
    const { relativeModuleId: name, project } = module
    if (module.errors().length > 0) this.tell(name, module.errors(), project)
    else if (project.name !== 'unit') console.log(`${module.ok() ? 'ok    ' : 'FAILED'}  ${name} (${Math.round(module.diagnostic().duration / 1000)} s)`)
  }

  onTestRunEnd(_modules, unhandledErrors) {
    if (unhandledErrors.length > 0) this.tell('outside any test', unhandledErrors)
  }
}
