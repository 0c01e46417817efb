#include <gtest/gtest.h>

#include <cstdlib>

#include "client/context/entry/device.h"
#include "client/testing/test_context.h"

namespace {

struct Setting {
  const char* name;
  const char* value;
};

// The options of a context that is created with these environment variables.
Options optionsWith(std::initializer_list<Setting> settings) {
  for (const Setting& setting : settings) setenv(setting.name, setting.value, 1);
  TestContext test;
  LoadEnvironment(test.get());
  for (const Setting& setting : settings) unsetenv(setting.name);
  return test->options;
}

TEST(Options, EnvironmentOverridesDefaults) {
  EXPECT_TRUE(optionsWith({}).hardwareTransform);
  EXPECT_EQ(optionsWith({}).lodBias, 0);
  EXPECT_FLOAT_EQ(optionsWith({{"lnx_OGLLODBias", "3"}}).lodBias, 1);
  EXPECT_EQ(optionsWith({{"lnx_OGLLODBias", "7"}}).lodBias, 0);
  EXPECT_EQ(optionsWith({{"lnx_LODFactor", "none"}}).lodBias, 0);
  EXPECT_FALSE(optionsWith({{"lnx_SoftwareRendering", "1"}}).hardwareTransform);
  EXPECT_EQ(optionsWith({{"lnx_OGLAnisoType", "2"}}).anisotropyType, 2);

  const Options level2 = optionsWith({{"lnx_BrevixAI", "2"}});
  EXPECT_EQ(level2.analyseTextures, 2);
  EXPECT_EQ(level2.analyseAlpha, 4);
}

TEST(Options, ShortNamesAreReadOnlyIfEnabled) {
  EXPECT_EQ(optionsWith({{"lnx_AnisoDegree", "8"}}).maxAnisotropy, 0);
  EXPECT_EQ(optionsWith({{"lnx_AnisoDegree", "8"}, {"lnx_OGLMaxAnisotropy", "4"}, {"lnx_VEK", "1"}}).maxAnisotropy, 8);
}

TEST(Options, NumbersIgnoreTrailingText) {
  setenv("lnx_Test", "12abc", 1);
  EXPECT_EQ(ReadRegistry(nullptr, "Test", 5), 12);
  setenv("lnx_Test", "abc", 1);
  EXPECT_EQ(ReadRegistry(nullptr, "Test", 5), 0);
  unsetenv("lnx_Test");
  EXPECT_EQ(ReadRegistry(nullptr, "Test", 5), 5);
}

}  // namespace
